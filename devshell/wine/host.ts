/**
 * The Linux side of guest.cjs. A program under Wine can neither start Linux's Chromium nor inherit a test's channel, so
 * it gets both over the loopback: each connection begins with a line of JSON that says which one it wants.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { type AddressInfo, createServer, type Socket } from 'node:net'
import { createInterface } from 'node:readline'
import type { Readable, Writable } from 'node:stream'
import { deserialize, serialize } from 'node:v8'
import { findHeadlessChromium } from '../chromium/chromium.ts'

type LineReader = (line: string) => void

export async function startHost() {
  const channels = new Map<string, (socket: Socket) => LineReader>()
  const sockets = new Set<Socket>()
  const server = createServer({ noDelay: true }, socket => {
    sockets.add(socket.on('error', () => {})) // the guest has ended
    let read: LineReader = greeting => {
      const { chromium, channel } = JSON.parse(greeting)
      read = chromium ? lendChromium(socket, chromium) : channels.get(channel)!(socket)
    }
    createInterface({ input: socket })
      .on('line', line => read(line))
      .on('error', () => {})
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')

  return {
    port: (server.address() as AddressInfo).port,

    /** Gives the started program `send` and its "message" events. After a restart the new client takes the channel over. */
    drive(start: (env: NodeJS.ProcessEnv) => ChildProcess): ChildProcess {
      const channel = randomUUID()
      const child = start({ DEVSHELL_CHANNEL: channel })
      const guests = new Set<Socket>()
      const waiting: string[] = []
      const flush = () => {
        const [oldest] = guests
        oldest?.write(waiting.splice(0).join(''))
      }
      channels.set(channel, socket => {
        guests.add(socket.once('close', () => guests.delete(socket)))
        flush()
        return line => child.emit('message', deserialize(Buffer.from(line, 'base64')))
      })
      const send = (order: unknown) => {
        waiting.push(`${serialize(order).toString('base64')}\n`)
        flush()
        return true
      }
      return Object.assign(child, { send, connected: true })
    },

    close() {
      server.close()
      for (const socket of sockets) socket.destroy()
    },
  }
}

/** Paths are translated both ways: Chromium knows no drive Z. */
function lendChromium(socket: Socket, args: string[]): LineReader {
  const toLinux = (text: string) =>
    text.replace(/=Z:(\\.*)/i, (_, file) => `=${file.replaceAll('\\', '/')}`)
  const asRoot = process.getuid?.() === 0 ? ['--no-sandbox'] : []
  const { stdio } = spawn(findHeadlessChromium(), [...args.map(toLinux), ...asRoot], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
  })
  const input = (stdio[3] as Writable).on('error', () => {}) // Chromium has ended
  const output = (stdio[4] as Readable).setEncoding('utf8')

  let unfinished = ''
  output.on('end', () => socket.end())
  output.on('data', (text: string) => {
    const messages = text.split('\0')
    messages[0] = unfinished + messages[0]
    unfinished = messages.pop()!
    for (const message of messages)
      socket.write(`${message.replace(/file:\/\/\/(?=\w)(?!Z:)/g, 'file:///Z:/')}\0`)
  })
  socket.on('close', () => input.end())
  return line => input.write(`${line.replaceAll('file:///Z:/', 'file:///')}\0`)
}
