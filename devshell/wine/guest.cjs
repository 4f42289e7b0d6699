/** Loaded first by every Node.js under Wine: fills the gaps of Wine 8, and reaches host.ts over the loopback. */
const childProcess = require('node:child_process')
const { EventEmitter } = require('node:events')
const fs = require('node:fs')
const net = require('node:net')
const { Writable } = require('node:stream')

const { DEVSHELL_HOST_PORT, DEVSHELL_CHANNEL, DEVSHELL_FOLDERS } = process.env

// Wine refuses the keep-alive option, and with it every fetch.
net.Socket.prototype.setKeepAlive = function () {
  return this
}
mendOutput('stdout', 1)
mendOutput('stderr', 2)
// Wine overwrites the user's folders in the environment that it gets from Linux.
Object.assign(process.env, JSON.parse(DEVSHELL_FOLDERS ?? '{}'))
delete process.env.DEVSHELL_FOLDERS
borrowChromium()
if (DEVSHELL_CHANNEL) offerChannel()

/** Node.js makes no stream of a pipe of Linux. */
function mendOutput(name, descriptor) {
  try {
    process[name]
  } catch {
    const write = (chunk, _encoding, done) => done(null, fs.writeSync(descriptor, chunk))
    Object.defineProperty(process, name, { value: new Writable({ write }) })
  }
}

function borrowChromium() {
  const { spawn } = childProcess
  childProcess.spawn = (file, ...rest) => {
    if (file !== 'lent-chromium') return spawn(file, ...rest)
    const socket = connect({ chromium: rest[0] })
    const write = (chunk, _encoding, done) =>
      done(null, socket.write(`${chunk}`.replace(/\0$/, '\n')))
    const stdio = [null, null, null, new Writable({ write }), socket]
    const child = Object.assign(new EventEmitter(), { stdio, kill: () => socket.destroy() })
    socket.on('close', () => child.emit('exit'))
    return child
  }
}

/** Connects when devshell looks for a channel, which the client's helper processes never do. */
function offerChannel() {
  if (process.send) return
  let send
  Object.defineProperty(process, 'send', {
    configurable: true,
    get() {
      if (process.type === 'browser') send ??= openChannel()
      return send
    },
  })
}

function openChannel() {
  const { deserialize, serialize } = require('node:v8')
  const socket = connect({ channel: DEVSHELL_CHANNEL }).unref()
  require('node:readline')
    .createInterface({ input: socket })
    .on('line', line => process.emit('message', deserialize(Buffer.from(line, 'base64'))))
    .on('close', () => process.emit('disconnect'))
    .on('error', () => {}) // the test has ended
  return answer => socket.write(`${serialize(answer).toString('base64')}\n`)
}

function connect(greeting) {
  const socket = net.connect({ port: DEVSHELL_HOST_PORT, host: '127.0.0.1', noDelay: true })
  socket.on('error', () => {}).write(`${JSON.stringify(greeting)}\n`)
  return socket
}
