/** The calls to Windows behind the message-only window. */
import koffi from 'koffi'
import { nativeFunction } from '../../../lib/native-function'
import { MAX_COPYDATA_BYTES } from '../drag-message'

const USER32 = 'user32.dll'
const KERNEL32 = 'kernel32.dll'
const WM_COPYDATA = 0x004a
const HWND_MESSAGE = BigInt.asUintN(64, -3n)
const SYNCHRONIZE = 0x0010_0000

type Handle = number | bigint

const WindowProcedure = koffi.proto(
  'intptr_t __stdcall OrvoFileDropWndProc(uintptr_t, uint32_t, uintptr_t, intptr_t)',
)
const WindowClass = koffi.struct('OrvoFileDropWindowClass', {
  cbSize: 'uint32_t',
  style: 'uint32_t',
  lpfnWndProc: koffi.pointer(WindowProcedure),
  cbClsExtra: 'int',
  cbWndExtra: 'int',
  hInstance: 'uintptr_t',
  hIcon: 'uintptr_t',
  hCursor: 'uintptr_t',
  hbrBackground: 'uintptr_t',
  lpszMenuName: 'str16',
  lpszClassName: 'str16',
  hIconSm: 'uintptr_t',
})
const CopyData = koffi.struct({ dwData: 'uintptr_t', cbData: 'uint32_t', lpData: 'void *' })

const GetModuleHandleW = nativeFunction<[null], Handle>(
  'uintptr_t __stdcall GetModuleHandleW(str16)',
)
const OpenEventW = nativeFunction<[number, 0, string], Handle>(
  'uintptr_t __stdcall OpenEventW(uint32_t, int, str16)',
)
const CloseHandle = nativeFunction<[Handle], number>('int __stdcall CloseHandle(uintptr_t)')
const RegisterClassExW = nativeFunction<[object], number>(
  'uint16_t __stdcall RegisterClassExW(const OrvoFileDropWindowClass *)',
)
const UnregisterClassW = nativeFunction<[string, Handle], number>(
  'int __stdcall UnregisterClassW(str16, uintptr_t)',
)
const CreateWindowExW = nativeFunction<unknown[], Handle>(
  'uintptr_t __stdcall CreateWindowExW(uint32_t, str16, str16, uint32_t, int, int, int, int, uintptr_t, uintptr_t, uintptr_t, uintptr_t)',
)
const DestroyWindow = nativeFunction<[Handle], number>('int __stdcall DestroyWindow(uintptr_t)')
const DefWindowProcW = nativeFunction<[Handle, number, Handle, Handle], Handle>(
  'intptr_t __stdcall DefWindowProcW(uintptr_t, uint32_t, uintptr_t, intptr_t)',
)

/** Returns how to destroy it. The handler runs while the sender waits, and says whether it takes the bytes. */
export function createMessageWindow(
  className: string,
  onCopyData: (kind: number, bytes: Uint8Array) => boolean,
) {
  const instance = GetModuleHandleW(KERNEL32, null)
  if (!instance) throw new Error('GetModuleHandleW failed')
  const procedure = koffi.register(windowProcedure, koffi.pointer(WindowProcedure))
  const windowClass = {
    cbSize: koffi.sizeof(WindowClass),
    lpfnWndProc: procedure,
    hInstance: instance,
    lpszClassName: className,
  }
  if (!RegisterClassExW(USER32, windowClass)) {
    koffi.unregister(procedure)
    throw new Error(`RegisterClassExW failed class=${className}`)
  }
  const place = [0, 0, 0, 0]
  const window = CreateWindowExW(
    USER32,
    0,
    className,
    '',
    0,
    ...place,
    HWND_MESSAGE,
    0,
    instance,
    0,
  )
  if (!window) {
    unregister()
    throw new Error(`CreateWindowExW failed class=${className}`)
  }
  return () => void (DestroyWindow(USER32, window) && unregister())

  /** Windows may call the procedure for as long as the class exists. */
  function unregister() {
    if (UnregisterClassW(USER32, className, instance)) koffi.unregister(procedure)
  }

  /** Its first calls come from inside `CreateWindowExW`, which fails without the default answers. */
  function windowProcedure(handle: Handle, message: number, wParam: Handle, lParam: Handle) {
    try {
      if (message !== WM_COPYDATA || !lParam)
        return DefWindowProcW(USER32, handle, message, wParam, lParam)
      const { dwData, cbData, lpData } = koffi.decode(BigInt(lParam), CopyData)
      if (!lpData || !cbData || cbData > MAX_COPYDATA_BYTES) return 0
      return Number(onCopyData(Number(dwData), koffi.decode(lpData, 'uint8_t', cbData)))
    } catch {
      return 0 // no exception may reach Windows
    }
  }
}

export function namedEventExists(name: string): boolean {
  const event = OpenEventW(KERNEL32, SYNCHRONIZE, 0, name)
  if (event) CloseHandle(KERNEL32, event)
  return !!event
}
