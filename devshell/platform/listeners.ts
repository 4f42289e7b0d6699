/** The programs that listen on TCP ports, as the played systems' own tools report them. */
import fs from 'node:fs'

const LISTENING = '0A'

interface Listener {
  pid: number
  /** `*` stands for all addresses. */
  host: string
  port: number
  /** The account that its program runs under. */
  uid: number
}

export function readListeners(): Listener[] {
  const sockets = ['tcp', 'tcp6'].flatMap(readSockets)
  const owners = sockets.length ? readSocketOwners(new Set(sockets.map(({ inode }) => inode))) : []
  return sockets.flatMap(({ inode, ...address }) =>
    owners.flatMap(owner =>
      owner.inode === inode ? { ...address, pid: owner.pid, uid: owner.uid } : [],
    ),
  )
}

function readSockets(table: string) {
  const lines = readLines(`/proc/net/${table}`).map(line => line.trim().split(/\s+/))
  return lines
    .filter(columns => columns[3] === LISTENING)
    .map(columns => {
      const [host = '', port = ''] = columns[1]!.split(':')
      return { host: readHost(host), port: Number.parseInt(port, 16), inode: columns[9]! }
    })
}

/** The kernel writes each four bytes of an address in the processor's order. */
function readHost(hex: string): string {
  if (/^0+$/.test(hex)) return '*'
  const bytes = (hex.match(/.{8}/g) ?? []).flatMap(word => [...Buffer.from(word, 'hex')].reverse())
  if (bytes.length === 4) return bytes.join('.')
  const isLoopback = bytes.at(-1) === 1 && bytes.slice(0, -1).every(byte => byte === 0)
  return isLoopback ? '[::1]' : `[${Buffer.from(bytes).toString('hex').match(/.{4}/g)!.join(':')}]`
}

function readSocketOwners(inodes: Set<string>) {
  const pids = fs.readdirSync('/proc').filter(name => /^\d+$/.test(name))
  return pids.flatMap(pid => {
    try {
      const folder = `/proc/${pid}/fd`
      const { uid } = fs.statSync(`/proc/${pid}`)
      return fs.readdirSync(folder).flatMap(name => {
        const [, inode = ''] = /^socket:\[(\d+)\]$/.exec(readLink(`${folder}/${name}`)) ?? []
        return inodes.has(inode) ? { inode, pid: Number(pid), uid } : []
      })
    } catch {
      return [] // it has ended meanwhile, or is none of ours
    }
  })
}

function readLink(file: string): string {
  try {
    return fs.readlinkSync(file)
  } catch {
    return '' // closed meanwhile
  }
}

function readLines(file: string): string[] {
  return fs.existsSync(file) ? fs.readFileSync(file, 'utf8').split('\n') : []
}
