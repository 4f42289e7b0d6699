/** netstat.exe: `-ano -p tcp`, with the listeners alone. */
import { readListeners } from '../../listeners.ts'
import type { ToolAnswer } from '../../machine.ts'

export default function netstat(): ToolAnswer {
  const lines = readListeners().map(({ pid, host, port }) => {
    const address = `${host === '*' ? '0.0.0.0' : host}:${port}`
    return `  TCP    ${address}    0.0.0.0:0    LISTENING    ${pid}\r\n`
  })
  return { stdout: `\r\nActive Connections\r\n\r\n${lines.join('')}` }
}
