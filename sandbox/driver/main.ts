/** The sample computer-use driver: `serve SOCKET` is its daemon, `proxy SOCKET` relays MCP from the standard streams. */
import fs from 'node:fs'
import net from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { createInterface } from 'node:readline'
import { openMachine } from '../../devshell/platform/machine.ts'
import { callTool, listTools, openSampleWindows } from './tools.ts'

const [command, socketPath = ''] = process.argv.slice(2)
/**
 * For `\\.\pipe\sample` this is `sample`; for an ordinary socket path it is undefined.
 */
const pipeName = /^\\\\\.\\pipe\\(.*)/.exec(socketPath)?.[1]
const address = openMachine().pipeAddress(socketPath)
/**
 * A pipe's name is no place in the file system, so its file goes to the temporary folder.
 * Otherwise it lies beside the socket.
 */
const windowTargetFile = `${pipeName ? path.join(os.tmpdir(), pipeName) : socketPath}.window-target`

openMachine().noteCall('desktop-driver', [command!, String(process.pid)])
process.stdin.on('end', () => process.exit()) // the client is gone
if (command === 'proxy') {
  // A failed connection emits `error` and then `close`, so this also ends a proxy that finds no
  // daemon. The empty error handler below keeps such an error from being thrown first.
  const socket = net.connect(address).on('close', () => process.exit())
  process.stdin.pipe(socket.on('error', () => {})).pipe(process.stdout)
} else {
  openSampleWindows()
  // Nothing else reads the daemon's input, and without reading, the `end` that stops the process
  // would never come.
  process.stdin.resume()
  // Printed only once the socket listens: `start` in the SDK takes the first output as the sign
  // that clients can connect.
  net.createServer(serve).listen(address, () => console.log('ready'))
}

function serve(socket: net.Socket) {
  const lines = createInterface(socket).on('error', () => {})
  lines.on('line', line => {
    const { id, method, params } = JSON.parse(line)
    // A message without an id is a notification, which JSON-RPC leaves unanswered.
    if (id === undefined) return
    const reply = (message: object) =>
      socket.write(`${JSON.stringify({ jsonrpc: '2.0', id, ...message })}\n`)
    if (method === 'initialize')
      return reply({ result: { protocolVersion: params.protocolVersion } })
    if (method === 'tools/list') return reply({ result: { tools: listTools() } })
    if (params.name === 'misbehave') return misbehave(params.arguments.how, socket)
    const structuredContent = callTool(params.name, params.arguments)
    if (!structuredContent) return reply({ error: { code: -32602, message: 'Unknown tool' } })
    // Written before the reply, so whoever has the answer can already read which window got the
    // text.
    if (params.name === 'type_text' && params.arguments.window_id)
      fs.writeFileSync(windowTargetFile, String(params.arguments.window_id))
    reply({ result: { structuredContent } })
  })
}

/** For tests. With any other value the driver hangs. */
function misbehave(how: string, socket: net.Socket) {
  // This ends the whole daemon with every connection, not just the calling one.
  if (how === 'die') process.exit(1)
  if (how === 'rubbish') socket.write('rubbish\n')
}
