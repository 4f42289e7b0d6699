/**
 * The client's shortcut in the Send To menu of Windows. `sendto.ini` records which executable owns it, for the
 * uninstaller; a shortcut of somebody else's is never touched.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { Shell } from 'electron'
import { writeFileAtomic } from '../../../lib/atomic-file'
import { codedError, publicErrorCode } from '../../../lib/coded-error'
import { LAUNCH_INTENTS, OPTIONS } from '../../options'

export const SENDTO_NAME = '欧沃Desk.lnk'
export const LEGACY_SENDTO_NAME = '欧沃 Desk 桌面版.lnk'
/**
 * Also the mark by which the client knows its own shortcuts. With other arguments here, a shortcut
 * written earlier would count as foreign and end in 'conflict'.
 */
export const SENDTO_ARGUMENTS = `${OPTIONS.launchIntent}=${LAUNCH_INTENTS.fileAttach} ${OPTIONS.fileAttachPaths} --`
const DESCRIPTION = '将文件作为附件放入欧沃 Desk 输入框，不自动发送'

export interface SendToOptions {
  /** The user's roaming application data folder. */
  appData: string
  shell: Pick<Shell, 'readShortcutLink' | 'writeShortcutLink'>
  execPath?: string
}

export async function ensureWindowsSendTo(options: SendToOptions) {
  const status = await register(options).catch(() => 'failed')
  return { status }
}

async function register({ appData, shell, execPath = process.execPath }: SendToOptions) {
  if (!path.isAbsolute(appData)) return 'failed'
  const folder = path.join(appData, 'Microsoft', 'Windows', 'SendTo')
  const shortcut = path.join(folder, SENDTO_NAME)
  const legacyShortcut = path.join(folder, LEGACY_SENDTO_NAME)
  const record = path.join(appData, 'Orvodesk', 'system-share', 'sendto.ini')
  await fs.promises.mkdir(folder, { recursive: true })

  const existing = await readShortcut(shortcut)
  if (existing && existing.args !== SENDTO_ARGUMENTS) return 'conflict'
  // The target may differ in case or separators, but the icon must equal the path exactly;
  // otherwise the shortcut is written again.
  const isCurrent = existing && isSamePath(existing.target, execPath) && existing.icon === execPath
  // Comes before any writing: an unreadable record throws here while the shortcut is still
  // untouched, and the owners have to be read before the record is replaced.
  const legacyTarget = await findOwnedLegacyTarget()
  if (!isCurrent && !writeShortcut()) return 'failed'
  try {
    // While the old shortcut exists, the record names its target as well.
    writeRecord(record, execPath, legacyTarget)
  } catch (error) {
    // Without a record the shortcut must not stay changed: a new one is removed, an updated one
    // gets its former values back, and a current one was never written.
    if (!existing) await fs.promises.rm(shortcut)
    else if (!isCurrent) shell.writeShortcutLink(shortcut, 'update', existing)
    throw error
  }
  if (legacyTarget) {
    // When this fails the record still names the old shortcut's owner, and the next start tries again.
    await fs.promises.unlink(legacyShortcut)
    writeRecord(record, execPath)
  }
  return isCurrent ? 'already-registered' : 'registered'

  async function readShortcut(file: string) {
    // Only a missing file gives undefined. Any other failure of stat is thrown and ends as
    // 'failed'.
    return (await unlessMissing(fs.promises.stat(file))) && shell.readShortcutLink(file)
  }

  function writeShortcut(): boolean {
    return shell.writeShortcutLink(shortcut, existing ? 'update' : 'create', {
      target: execPath,
      cwd: path.dirname(execPath),
      args: SENDTO_ARGUMENTS,
      description: DESCRIPTION,
      icon: execPath,
      iconIndex: 0,
    })
  }

  async function findOwnedLegacyTarget(): Promise<string | undefined> {
    const { args, target = '' } = (await readShortcut(legacyShortcut)) ?? {}
    if (args !== SENDTO_ARGUMENTS || !path.win32.isAbsolute(target)) return
    // The old shortcut is ours if it points to the running executable or to one the record names.
    // A record without LegacyTarget yields '', which normalizes to '.' and so equals no absolute
    // target.
    const owners = [execPath, ...(await readOwners(record))]
    return owners.some(owner => isSamePath(owner, target)) ? target : undefined
  }
}

/** Throws for a record that cannot be read: it may be the only trace of the earlier installation. */
async function readOwners(record: string): Promise<string[]> {
  // The decoded text keeps its byte order mark, but that stands before `[SendTo]`, so the patterns
  // for the later lines still match.
  const text = await unlessMissing(fs.promises.readFile(record, 'utf16le'))
  if (text === undefined) return []
  const [owner = '', legacy = ''] = [/^Target=(.*)$/m, /^LegacyTarget=(.*)$/m].map(line =>
    line.exec(text)?.[1]?.trim(),
  )
  // An empty `Target=` is refused too, which leaves shortcuts and record as they were.
  if (!path.win32.isAbsolute(owner)) throw codedError('INVALID_SENDTO_OWNER')
  return [owner, legacy]
}

function writeRecord(record: string, target: string, legacyTarget?: string) {
  const lines = [
    '[SendTo]',
    `Target=${target}`,
    ...(legacyTarget ? [`LegacyTarget=${legacyTarget}`] : []),
  ]
  // UTF-16 preserves a path such as `C:\新\Orvodesk.exe`.
  writeFileAtomic(record, Buffer.from(`\ufeff${lines.join('\r\n')}\r\n`, 'utf16le'))
}

function unlessMissing<Result>(reading: Promise<Result>): Promise<Result | undefined> {
  return reading.catch(error => {
    if (publicErrorCode(error, '') !== 'ENOENT') throw error
    return undefined
  })
}

/**
 * `C:\Old\Orvodesk.exe` and `c:/old/orvodesk.exe` count as the same; links are not resolved.
 */
function isSamePath(one: string, other: string): boolean {
  return path.win32.normalize(one).toLowerCase() === path.win32.normalize(other).toLowerCase()
}
