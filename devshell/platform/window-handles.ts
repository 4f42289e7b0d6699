/** The numbers by which the played system knows the client's windows. */
import type { BrowserWindow } from 'electron'
import { windows } from '../window/window-list.ts'

const FIRST_HANDLE = 0x10000n

export const handleOf = ({ id }: Pick<BrowserWindow, 'id'>) => FIRST_HANDLE + BigInt(id) * 16n

export const windowOf = (handle: bigint | number): BrowserWindow | undefined =>
  [...windows.keys()].find(window => handleOf(window) === BigInt(handle))
