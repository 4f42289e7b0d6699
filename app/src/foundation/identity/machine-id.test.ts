import { expect, test } from 'vitest'
import { computeMachineMid } from './machine-id'

const UUID = '01234567-89AB-CDEF-0123-456789ABCDEF'

const ioreg = (uuid: string) => `+-o J314sAP  <class IOPlatformExpertDevice, id 0x100000227>
    {
      "IOPlatformSerialNumber" = "C02TEST"
      "IOPlatformUUID" = "${uuid}"
    }
`
const registry = (value: string) =>
  `\r\nHKEY_LOCAL_MACHINE\\SOFTWARE\\Microsoft\\Cryptography\r\n    MachineGuid    REG_SZ    ${value}\r\n\r\n`

test.each([
  ['darwin', ioreg(UUID), '827d09324e8c5892c659c1450d276d3d', 'ioreg'],
  ['win32', registry(UUID), '3d11e813f48339999939f9d8e88bf4d3', 'reg.exe'],
] as const)('the mid of a %s machine stays the same for ever', (platform, output, mid, tool) => {
  const runTool = (file: string) => (file.endsWith(tool) ? output : '')
  expect(computeMachineMid({ platform, runTool })).toBe(mid)
})

test.each([
  ['zeros', 'win32', registry('00000000-0000-0000-0000-000000000000')],
  ['all f', 'darwin', ioreg('F'.repeat(32))],
  ['misplaced dashes', 'darwin', ioreg('0123-456789AB-CDEF-0123-456789ABCDEF')],
  ['no value', 'win32', 'ERROR: The system was unable to find the specified registry key'],
  ['an unknown system', 'freebsd', ioreg(UUID)],
] as const)('no mid from %s', (_, platform, output) => {
  expect(() => computeMachineMid({ platform, runTool: () => output })).toThrow(
    expect.objectContaining({ code: 'MACHINE_ID_UNAVAILABLE' }),
  )
})

test("the error of a failed tool does not show the machine's identifier", () => {
  const runTool = () => {
    throw new Error(`Command failed: ${UUID}`)
  }
  expect(() => computeMachineMid({ platform: 'win32', runTool })).toThrow(
    /^device_machine_id_unavailable$/,
  )
})
