/** reg.exe: `query KEY [/v NAME]` over the machine's "registry", an object of keys with their text values. */
import type { Machine, ToolAnswer } from '../../machine.ts'

type Registry = Record<string, Record<string, string>>

const SYSTEM_KEYS: Registry = {
  'HKLM\\SOFTWARE\\Microsoft\\Cryptography': {
    MachineGuid: '6f1d2c3b-4a59-4e68-8776-a5b4c3d2e1f0',
  },
}
const NOT_FOUND = 'ERROR: The system was unable to find the specified registry key or value.\r\n'

export default function reg(
  [operation, key = '', ...options]: string[],
  machine: Machine,
): ToolAnswer {
  if (operation?.toLowerCase() !== 'query') return { code: 1, stderr: 'ERROR: Invalid syntax.\r\n' }
  // The machine's keys come after the system's, and one with the same spelling replaces that key's
  // values as a whole.
  const registry = { ...SYSTEM_KEYS, ...machine.read<Registry>('registry', {}) }
  // Searched from the end, so the machine's key also wins over a system key that differs only in
  // case.
  const [, values] = Object.entries(registry).findLast(([name]) => isSame(name, key)) ?? []
  const wanted = options.includes('/v') ? options[options.indexOf('/v') + 1] : undefined
  const lines = Object.entries(values ?? {})
    .filter(([name]) => wanted === undefined || isSame(name, wanted))
    .map(([name, value]) => `    ${name}    REG_SZ    ${value}\r\n`)
  // An unknown key, a key without values and a missing value all end here.
  if (lines.length === 0) return { code: 1, stderr: NOT_FOUND }
  // Only the root is written out: HKCU\Software becomes HKEY_CURRENT_USER\Software, and the rest
  // keeps the caller's spelling.
  const title = key.replace(/^HKLM/i, 'HKEY_LOCAL_MACHINE').replace(/^HKCU/i, 'HKEY_CURRENT_USER')
  return { stdout: `\r\n${title}\r\n${lines.join('')}\r\n` }
}

const isSame = (one: string, other: string) => one.toLowerCase() === other.toLowerCase()
