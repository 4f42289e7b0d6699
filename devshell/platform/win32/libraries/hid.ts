/** Reads the reports of the played HID devices (user32.raw-input.ts). They have buttons only, in the report with id 1. */

const SUCCESS = 0x00110000
const USAGE_NOT_FOUND = 0xc0110004 | 0
const INCOMPATIBLE_REPORT_ID = 0xc011000a | 0

type Scope = [reportType: number, page: number, collection: number]

export function HidP_GetSpecificButtonCaps(
  ...[, , , usage, , count, preparsed]: [...Scope, number, Buffer, Uint16Array, Buffer]
) {
  count[0] = Number(preparsed.includes(usage))
  return count[0] ? SUCCESS : USAGE_NOT_FOUND
}

export function HidP_GetUsages(
  ...[, , , usages, count, , report]: [...Scope, Uint16Array, Uint32Array, Buffer, Buffer]
) {
  if (report[0] !== 1) return INCOMPATIBLE_REPORT_ID
  usages.set(report.subarray(1))
  count[0] = report.length - 1
  return SUCCESS
}

export const HidP_GetSpecificValueCaps = () => USAGE_NOT_FOUND
export const HidP_GetUsageValue = () => USAGE_NOT_FOUND
