/** Passes the file between the host and the model. A deck with films is large, so it goes in pieces. */
import { host } from '../../page/setting.page'
import { type FileCall, MAX_PIECE_BYTES, type SlidesFile } from '../model'

const callHost = (call: FileCall) => host.callModel(call)

export async function receiveFile({ length, start }: SlidesFile) {
  const bytes = new Uint8Array(length)
  for (let piece = start, at = 0; ; piece = (await callHost({ from: at })) as Uint8Array) {
    bytes.set(piece, at)
    at += piece.length
    if (at >= length) return bytes
  }
}

/** The host keeps the file until its save. */
export async function sendFile(bytes: Uint8Array) {
  const { length } = bytes
  for (let at = 0; at < length; at += MAX_PIECE_BYTES)
    await callHost({ to: at, length, piece: bytes.slice(at, at + MAX_PIECE_BYTES) })
}
