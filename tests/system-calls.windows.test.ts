/** The client's calls into Windows, against real windows, the registry, processes and open files. */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { hasWindowsCompiler, shareWindows } from '../devshell/wine/fixture.ts'

const windows = await shareWindows()

test('a real window is restored, raised, measured and moved', async () => {
  const seen = await windows.run(({ load, require }) => {
    const { windowsNative: native } = load<
      typeof import('../app/src/window/system/windows-native.ts')
    >('src/window/system/windows-native')
    const operations = load<typeof import('../app/src/window/system/windows-window.ts')>(
      'src/window/system/windows-window',
    )
    const { createWindowsQuickChatBounds } = load<
      typeof import('../app/src/window/system/windows-quick-chat-bounds.ts')
    >('src/window/system/windows-quick-chat-bounds')
    const user32 = require('koffi').load('user32.dll')
    const [OVERLAPPED_AND_VISIBLE, SW_MAXIMIZE, GWL_EXSTYLE, WS_EX_TOPMOST] = [
      0x10cf0000, 3, -20, 8,
    ]
    const create = user32.func(
      'intptr_t CreateWindowExW(uint32_t, str16, str16, uint32_t, int, int, int, int, intptr_t, intptr_t, intptr_t, void *)',
    )
    const hwnd = BigInt(
      create(0, 'STATIC', '', OVERLAPPED_AND_VISIBLE, -100, 60, 700, 300, 0, 0, 0, null),
    )
    const window = {
      isDestroyed: () => false,
      getNativeWindowHandle: () => Buffer.from(BigInt64Array.of(hwnd).buffer),
    }
    const isZoomed = () => user32.func('bool IsZoomed(intptr_t)')(hwnd)

    native.ShowWindow(hwnd, SW_MAXIMIZE)
    const restored = [isZoomed(), operations.restoreWindowsWindow(window), isZoomed()]
    const raised = operations.bringWindowsWindowForward(window)
    const style = user32.func('int GetWindowLongW(intptr_t, int)')(hwnd, GWL_EXSTYLE)

    // Wine can't return the visible frame, so the outer one is used.
    const DwmGetWindowAttribute = (handle: bigint, _attribute: number, rect: Buffer) =>
      native.GetWindowRect(handle, rect) - 1
    createWindowsQuickChatBounds(window, { native: { ...native, DwmGetWindowAttribute } }).apply(
      400,
    )
    const rect = Buffer.alloc(16)
    native.GetWindowRect(hwnd, rect)
    const scale = native.GetDpiForWindow(hwnd) / 96
    return {
      restored,
      raised,
      staysOnTop: (style & WS_EX_TOPMOST) !== 0,
      place: [rect.readInt32LE(0), Math.round(rect.readInt32LE(8) / scale)],
      border: operations.hideWindowsWindowBorder(window, { osRelease: '10.0.22000' }),
    }
  })
  expect(seen).toEqual({
    restored: [true, true, false],
    raised: true,
    staysOnTop: false,
    place: [0, 400],
    border: windows.isWine || expect.any(Boolean), // Windows 10 refuses it
  })
})

test.skipIf(!windows.isWine)(
  'the registry gives the machine id, and the channel in a Chinese code page',
  async () => {
    const installer = 'C:\\下载\\Orvodesk_setup_3.35.0_partner01（2）.exe'
    await windows.exec('reg.exe', [
      'add',
      'HKCU\\Software\\Orvodesk',
      '/v',
      'InstallSource',
      '/d',
      installer,
    ])
    const seen = await windows.run(
      async ({ load }) => {
        const { computeMachineMid } = load<
          typeof import('../app/src/foundation/identity/machine-id.ts')
        >('src/foundation/identity/machine-id')
        const channels = load<
          typeof import('../app/src/foundation/install-channel/install-channel.ts')
        >('src/foundation/install-channel/install-channel')
        const found = await channels.resolveInstallChannelDetailsAsync({
          stateFile: '',
          timeoutMs: 60_000,
        })
        return { mid: computeMachineMid(), ...found }
      },
      undefined,
      { env: { LC_ALL: 'zh_CN.UTF-8' } },
    )
    expect(seen).toMatchObject({
      mid: expect.stringMatching(/^[0-9a-f]{32}$/),
      channel: 'partner01',
      source: 'install_source',
    })
  },
)

test('a child ends, also where taskkill fails, as that of Wine does', async () => {
  const ends = await windows.run(async ({ load, require }) => {
    const { killTree, killTreeSync } =
      load<typeof import('../app/src/lib/process-tree.ts')>('src/lib/process-tree')
    const endWith = (kill: typeof killTree) => {
      const child = require('node:child_process').spawn(process.execPath, [
        '-e',
        'setInterval(() => {}, 1000)',
      ])
      kill(child)
      return new Promise(resolve => child.once('exit', (code: number) => resolve(code !== 0)))
    }
    return [await endWith(killTree), await endWith(killTreeSync)]
  })
  expect(ends).toEqual([true, true])
})

test('a file that a reader holds open is replaced once the reader lets go', async () => {
  const file = path.join(windows.folder, '设置.json')
  fs.writeFileSync(file, 'old')
  fs.writeFileSync(`${file}.new`, 'new')
  const attempts = await windows.run(({ load, require }, file) => {
    const { retryWhileHeld } =
      load<typeof import('../app/src/lib/atomic-file.ts')>('src/lib/atomic-file')
    const { closeSync, openSync, renameSync } = require('node:fs')
    const reader = openSync(file)
    let attempts = 0
    retryWhileHeld(() => {
      if (++attempts === 2) closeSync(reader)
      renameSync(`${file}.new`, file)
    })
    return attempts
  }, windows.path(file))
  expect([attempts, fs.readFileSync(file, 'utf8')]).toEqual([2, 'new'])
})

test('a document is saved around a reader that holds it open, and keeps its mark of origin', async () => {
  const file = path.join(windows.folder, '报告.docx')
  fs.writeFileSync(file, 'old')
  const seen = await windows.run(
    async ({ load, require }, { file, hasStreams }) => {
      const { openDocumentFile } = load<
        typeof import('../app/src/documents/saving/document-file.ts')
      >('src/documents/saving/document-file')
      const { closeSync, openSync, readFileSync, writeFileSync } = require('node:fs')
      const mark = `${file}:Zone.Identifier`
      if (hasStreams) writeFileSync(mark, 'ZoneId=3')
      const document = await openDocumentFile(file, { maxBytes: 100, editable: true })
      const reader = openSync(file)
      const bytes = new TextEncoder().encode('new')
      let isReplacing = false
      const isWanted = () => {
        if (isReplacing) closeSync(reader)
        isReplacing = true
        return true
      }
      await document.save(bytes, { isWanted })
      return hasStreams ? readFileSync(mark, 'utf8') : 'ZoneId=3'
    },
    { file: windows.path(file), hasStreams: !windows.isWine },
  )
  expect([seen, fs.readFileSync(file, 'utf8')]).toEqual(['ZoneId=3', 'new'])
})

test.skipIf(!hasWindowsCompiler)(
  'the credential library is called as a real DLL (needs mingw-w64)',
  async () => {
    const library = windows.compile(
      '凭证.dll',
      `#include <stdio.h>
    __declspec(dllexport) int orvo_seal_credential(char *mid, char *qid, int is_prod, char *out, int size) {
      return snprintf(out, size, "%s %s %d", mid, qid, is_prod);
    }
    __declspec(dllexport) int orvo_open_credential(char *token, int is_prod, char *mid, int m, char *qid, int q) {
      return sscanf(token, "%s %s", mid, qid) - 2;
    }`,
    )
    const seen = await windows.run(({ load }, library) => {
      const { loadNativeCredential } = load<
        typeof import('../app/src/foundation/identity/native-credential.ts')
      >('src/foundation/identity/native-credential')
      const { seal, open } = loadNativeCredential(library)
      const [out, mid, qid] = [Buffer.alloc(64), Buffer.alloc(4), Buffer.alloc(4)]
      const token = out.toString('utf8', 0, seal('abc', '123', 1, out, out.length))
      return [
        token,
        open(token, 1, mid, 4, qid, 4),
        ...[mid, qid].map(text => text.toString('utf8', 0, 3)),
      ]
    }, windows.path(library))
    expect(seen).toEqual(['abc 123 1', 0, 'abc', '123'])
  },
)
