/** A newer sample core as the update service offers it, for a client on Linux that plays Windows. */
import path from 'node:path'

const MAIN = path.join(import.meta.dirname, 'main.ts')

/**
 * A shell script with the headers of a Windows x64 program: "MZ" begins an assignment whose quoted
 * value holds the rest of them. Linux knows no such format, and leaves the file to the shell.
 */
export function sampleCoreRelease(version: string, { firstCommand = '' } = {}): Buffer {
  const headers = Buffer.alloc(90, ' ')
  headers.write("MZ='\n")
  headers.writeUInt32LE(64, 60)
  headers.write('PE\0\0\x64\x86', 64, 'latin1')
  headers.writeUInt16LE(0x020b, 88)

  const [node, main] = [process.execPath, MAIN].map(text => `'${text.replaceAll("'", `'\\''`)}'`)
  const script = `'
${firstCommand}
[ "$1" = --version ] && exec echo ovcore ${version}
NODE_OPTIONS= OVCORE_EXECUTABLE="$0" SAMPLE_CORE_VERSION=${version} exec ${node} ${main} "$@"
`
  return Buffer.concat([headers, Buffer.from(script)])
}
