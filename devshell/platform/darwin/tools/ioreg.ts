/** ioreg: the platform's own entry, which holds the computer's identifier. */
import type { ToolAnswer } from '../../machine.ts'

const ENTRY = `+-o Mac  <class IOPlatformExpertDevice, id 0x100000110, registered, matched, active>
    {
      "IOPlatformSerialNumber" = "SAMPLE000001"
      "IOPlatformUUID" = "0A1B2C3D-4E5F-5A6B-8C7D-9E8F7A6B5C4D"
    }
`

export default function ioreg(args: string[]): ToolAnswer {
  return { stdout: args.includes('IOPlatformExpertDevice') ? ENTRY : '' }
}
