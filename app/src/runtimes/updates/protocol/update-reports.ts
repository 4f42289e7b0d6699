/** What the update chains tell the log and the analytics services. A report never changes an update's outcome. */
import { buildDeviceSummary } from '../../../foundation/device-summary'
import { lazy } from '../../../lib/lazy'
import type { Fields } from '../../../lib/values'

export interface ReportSinks {
  sls?: { log(fields: Fields): unknown }
  statistic?: { report(action: string, fields: Fields): unknown }
}

interface DiagnosticDetails {
  ext1?: string
  ext2?: string
  ext3?: string
  extObj?: Fields
}

export type UpdateReports = ReturnType<typeof createUpdateReports>

export function createUpdateReports({ sls, statistic }: ReportSinks) {
  return {
    slsUpdate: makeSlsUpdate(sls, lazy(buildDeviceSummary)),
    count(action: string, result: string, fields: Fields) {
      quietly(() => statistic?.report(action, { ...fields, result }))
    },
  }
}

export function makeSlsUpdate(sls: ReportSinks['sls'], deviceSummary: () => string) {
  return (action: string, attr: string, details: DiagnosticDetails = {}) => {
    const { ext1, ext2, ext3, extObj } = details
    quietly(() => {
      const ext = JSON.stringify({ device: deviceSummary(), ...extObj })
      sls?.log({ action, attr, ext1, ext2, ext3, ext })
    })
  }
}

/** As in "artifact=node version=1.2.3"; an absent value is written as nothing. */
export function logPairs(fields: Fields): string {
  return Object.entries(fields)
    .map(([name, value]) => {
      const text = value && typeof value === 'object' ? JSON.stringify(value) : (value ?? '')
      return `${name}=${text}`
    })
    .join(' ')
}

function quietly(send: () => unknown) {
  try {
    send()
  } catch {
    // Only the report is lost.
  }
}
