import { Transformer } from '@napi-rs/image'
import { expect, test, vi } from 'vitest'
import '../electron.ts'
import { dialog, dialogAnswers, shownDialogs } from './dialog.ts'
import { Menu } from './menus.ts'
import { nativeImage } from './native-image.ts'
import { screen } from './screen.ts'

test('displays are plugged in, changed and found by place', () => {
  const left = { id: 1, bounds: { x: 0, y: 0, width: 1000, height: 800 } }
  const right = { id: 2, bounds: { x: 1000, y: 0, width: 1000, height: 800 }, scaleFactor: 2 }
  const events: unknown[] = []
  for (const name of ['display-added', 'display-removed', 'display-metrics-changed'])
    (screen as NodeJS.EventEmitter).on(name, (_event, display, changed) =>
      events.push([name, display.id, changed]),
    )

  screen.setDisplays([left, right])
  expect(screen.getDisplayNearestPoint({ x: 5000, y: 10 }).id).toBe(2)
  expect(screen.getDisplayMatching({ x: 800, y: 0, width: 300, height: 10 }).id).toBe(1)
  expect(screen.getDisplayMatching({ x: 800, y: 0, width: 500, height: 10 }).id).toBe(2)
  expect(screen.dipToScreenPoint({ x: 1100, y: 10 })).toEqual({ x: 2200, y: 20 })
  screen.setDisplays([left])
  expect(events).toEqual([
    ['display-metrics-changed', 1, ['bounds', 'workArea']],
    ['display-added', 2, undefined],
    ['display-removed', 2, undefined],
  ])
})

test('menu items are found and clicked at any depth', () => {
  const clicked: string[] = []
  const click = ({ label, checked }: { label: string; checked: boolean }) =>
    clicked.push(`${label} ${checked}`)
  const menu = Menu.buildFromTemplate([
    { type: 'separator' },
    { label: 'More', submenu: [{ id: 'sound', type: 'checkbox', label: 'Sound', click }] },
  ])
  const item = menu.getMenuItemById('sound')
  item?.click()
  item?.click()
  expect(clicked).toEqual(['Sound true', 'Sound false'])
})

test('a picture tells its size, also in another one', () => {
  const png = Transformer.fromRgbaPixels(Buffer.alloc(64 * 32 * 4), 64, 32).pngSync()
  const image = nativeImage.createFromBuffer(png, { scaleFactor: 2 })
  expect(image.getSize(2)).toEqual({ width: 32, height: 16 })
  const small = nativeImage.createFromBuffer(image.resize({ height: 8 }).toPNG())
  expect(small.getSize()).toEqual({ width: 16, height: 8 })
  expect(nativeImage.createFromPath('/missing.png').isEmpty()).toBe(true)
})

test('only PNG and JPEG are decoded, and pixels come as premultiplied BGRA', () => {
  const pixels = () =>
    Transformer.fromRgbaPixels(Buffer.from([1, 2, 3, 255, 200, 100, 0, 128]), 2, 1)
  const png = pixels().pngSync()
  const right = nativeImage.createFromBuffer(png).crop({ x: 1, y: 0, width: 5, height: 5 })
  expect([...right.toBitmap()]).toEqual([0, 50, 100, 128])
  const files = [pixels().jpegSync(), pixels().webpSync(), pixels().bmpSync(), png.subarray(0, 30)]
  expect(files.map(file => nativeImage.createFromBuffer(file).toBitmap().length)).toEqual([
    8, 0, 0, 0,
  ])
})

test('as macOS, a message box without a window lets nothing else run until it is answered', async () => {
  vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin')
  dialogAnswers.push(new Promise(() => {}))
  await expect(dialog.showMessageBox({ message: 'Later?' })).rejects.toThrow('stops the client')
  dialogAnswers.length = shownDialogs.length = 0
  vi.restoreAllMocks()
})

test('dialogs take the queued answers in order, and are cancelled without one', async () => {
  const question = { message: 'Quit?', buttons: ['Quit', 'Stay'], cancelId: 1 }
  dialogAnswers.push({ button: 'Quit' }, { paths: ['/chosen'] })
  expect(await dialog.showMessageBox(question)).toMatchObject({ response: 0 })
  expect(await dialog.showSaveDialog({})).toEqual({ canceled: false, filePath: '/chosen' })
  expect(await dialog.showOpenDialog({})).toEqual({ canceled: true, filePaths: [] })
  expect(await dialog.showMessageBox(question)).toMatchObject({ response: 1 })
  dialogAnswers.push({ button: 'Quit' })
  expect([dialog.showMessageBoxSync(question), dialog.showMessageBoxSync(question)]).toEqual([0, 1])
  dialogAnswers.push({ button: 'OK' }) // the only button of a message without any
  expect(await dialog.showMessageBox({ message: 'Saved.' })).toMatchObject({ response: 0 })
  expect(shownDialogs.map(({ kind }) => kind)).toEqual([
    'message',
    'save',
    'open',
    'message',
    'message',
    'message',
    'message',
  ])
})
