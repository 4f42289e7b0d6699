/** Message-only windows: a class with its procedure, and what another program can send to it. */
import { createRequire } from 'node:module'
import { callBack } from '../../callbacks.ts'

const WM_NCCREATE = 0x0081
const WM_COPYDATA = 0x004a
const HANDLE = 0x6000_0000

const procedures = new Map<string, bigint>()

export function RegisterClassExW(windowClass: { lpszClassName: string; lpfnWndProc: bigint }) {
  if (procedures.has(windowClass.lpszClassName)) return 0
  // The map's size serves as the class's number, as it is at least 1 after the insertion and 0
  // means failure.
  return procedures.set(windowClass.lpszClassName, windowClass.lpfnWndProc).size
}

export const UnregisterClassW = (className: string) => Number(procedures.delete(className))
/**
 * Answers 1 to WM_NCCREATE because CreateWindowExW takes a 0 from the procedure as a refusal.
 */
export const DefWindowProcW = (_handle: number, message: number) => Number(message === WM_NCCREATE)
export const DestroyWindow = () => 1

/**
 * The class must be registered before, as its procedure is called at once.
 */
export const CreateWindowExW = (_extendedStyle: number, className: string) =>
  callBack(procedures.get(className)!, HANDLE, WM_NCCREATE, 0, 0) ? HANDLE : 0

/** For tests. Returns the window's answer. */
export function sendCopyData(className: string, kind: number, text: string) {
  const koffi: typeof import('koffi') = createRequire(import.meta.url)('koffi')
  const bytes = Buffer.from(text)
  // Three 64-bit words: the kind, the length in bytes and the address of the text. The length
  // counts UTF-8 bytes, so "é" makes 2.
  const copyData = new BigUint64Array([BigInt(kind), BigInt(bytes.length), koffi.address(bytes)])
  return callBack(procedures.get(className)!, HANDLE, WM_COPYDATA, 0, koffi.address(copyData))
}
