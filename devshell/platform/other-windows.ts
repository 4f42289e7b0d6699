/**
 * The windows of other programs on the played desktop, from back to front. They are part of the machine's state, so
 * that the test, the client and the sample driver see the same ones. They are drawn only for a capture.
 */
import { crc32, deflateSync } from 'node:zlib'
import type { Rectangle } from 'electron'
import { openMachine } from './machine.ts'

export interface OtherWindow {
  /** Also its handle. */
  id: number
  pid: number
  executable: string
  /** When its process started. Another value is another process with the same id. */
  startedAt: number
  state: 'normal' | 'minimized' | 'hidden'
  bounds: Rectangle
  /** What was typed into it. */
  text: string
  /** As Windows knows them. */
  style: number
  extendedStyle: number
  isMaximized: boolean
}

const STATE_NAME = 'other-windows'
const FIRST_ID = 0x7000_0000
const PICTURE = { width: 310, height: 200, titleHeight: 24 }

export const readOtherWindows = (machine = openMachine()) =>
  machine.read<OtherWindow[]>(STATE_NAME, [])

export const findOtherWindow = (wanted: bigint | number) =>
  readOtherWindows().find(({ id }) => id === Number(wanted))

export const findOtherProcess = (wanted: number) =>
  readOtherWindows().find(({ pid }) => pid === wanted)

/** The new window comes to the front. */
export function openOtherWindow(traits: Partial<OtherWindow>, machine = openMachine()) {
  const windows = readOtherWindows(machine)
  const window: OtherWindow = {
    id: FIRST_ID + windows.length * 16,
    pid: 4_200_000,
    executable: 'C:\\Player\\player.exe',
    startedAt: 1,
    state: 'normal',
    bounds: { x: 100, y: 100, width: 620, height: 400 },
    text: '',
    style: 0,
    extendedStyle: 0,
    isMaximized: false,
    ...traits,
  }
  machine.write(STATE_NAME, [...windows, window])
}

/** The window also comes to the front. */
export function changeOtherWindow(
  id: number,
  changes: Partial<OtherWindow>,
  machine = openMachine(),
) {
  const windows = readOtherWindows(machine)
  const changed = windows.filter(window => window.id === id).map(old => ({ ...old, ...changes }))
  machine.write(STATE_NAME, [...windows.filter(window => window.id !== id), ...changed])
}

/** The window stays where it is in the stack. */
export function typeIntoOtherWindow(id: number, text: string) {
  const typed = (window: OtherWindow) => (window.id === id ? { ...window, text } : window)
  openMachine().write(STATE_NAME, readOtherWindows().map(typed))
}

export function typeIntoForemostWindow(text: string) {
  const foremost = readOtherWindows().at(-1)
  if (foremost) typeIntoOtherWindow(foremost.id, foremost.text + text)
}

export const closeOtherWindows = (machine = openMachine()) => machine.write(STATE_NAME, [])

/** What the played macOS lets the client do to other programs. */
export const readPermissions = () =>
  openMachine().read('permissions', { accessibility: true, screenRecording: true })

/** A grey PNG: a title bar, and a block for each character of the window's text. */
export function pictureOfOtherWindow({ text }: OtherWindow): Buffer {
  const { width, height, titleHeight } = PICTURE
  const rows = Array.from({ length: height }, (_, y) => {
    const row = Buffer.alloc(1 + width, y < titleHeight ? 0x70 : 0xf4)
    row[0] = 0 // no filter
    if (y >= 44 && y < 56)
      for (const [index, character] of [...text.slice(0, 28)].entries())
        if (character !== ' ') row.fill(0x20, 16 + index * 10, 23 + index * 10)
    return row
  })
  const header = Buffer.from([0, 0, 0, 0, 0, 0, 0, 0, 8, 0, 0, 0, 0])
  header.writeUInt32BE(width)
  header.writeUInt32BE(height, 4)
  return Buffer.concat([
    Buffer.from('89504e470d0a1a0a', 'hex'),
    pngChunk('IHDR', header),
    pngChunk('IDAT', deflateSync(Buffer.concat(rows))),
    pngChunk('IEND', Buffer.alloc(0)),
  ])
}

function pngChunk(type: string, data: Buffer): Buffer {
  const chunk = Buffer.concat([Buffer.alloc(4), Buffer.from(type), data, Buffer.alloc(4)])
  chunk.writeUInt32BE(data.length)
  chunk.writeUInt32BE(crc32(chunk.subarray(4, -4)), chunk.length - 4)
  return chunk
}
