/** The programs that listen on TCP ports, as the played systems' own tools report them. */
import fs from 'node:fs'

const LISTENING = '0A'

interface Listener {
  pid: number
  port: number
  /** The account that its program runs under. */
  uid: number
}

export function readListeners(): Listener[] {
  const sockets = ['tcp', 'tcp6'].flatMap(readSockets)
  const owners = sockets.length ? readSocketOwners(new Set(sockets.map(({ inode }) => inode))) : []
  return sockets.flatMap(({ inode, port }) =>
    owners.flatMap(owner =>
      owner.inode === inode ? { pid: owner.pid, port, uid: owner.uid } : [],
    ),
  )
}

function readSockets(table: string) {
  const lines = readLines(`/proc/net/${table}`).map(line => line.trim().split(/\s+/))
  return lines
    .filter(columns => columns[3] === LISTENING)
    .map(columns => ({
      port: Number.parseInt(columns[1]!.split(':')[1]!, 16),
      inode: columns[9]!,
    }))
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
