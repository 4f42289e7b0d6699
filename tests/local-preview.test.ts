/** A device's page shows local files, and neither a previewed page nor any other gets further than that. */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import deployment from '../app/deployment.json' with { type: 'json' }
import { SAMPLE_DEVICES } from '../sandbox/samples.ts'
import { type Page, shareClient } from './client.ts'
import { openProbePage, serveProbePage } from './harness/probe-page.ts'
import { bindOwnDevice, OWN_DEVICE, writeArtifact } from './previews.ts'

const OUTSIDE = 'https://outside.example.test'
const PICTURE = '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="30"/>'
const refusal = (code: string) => ({ succ: false, error: { code } })

const { workspace, client } = await shareClient({
  platform: 'darwin',
  signedIn: true,
  prepare: serveProbePage,
})
const write = (name: string, content: string | Uint8Array) =>
  writeArtifact(workspace, name, content)

await bindOwnDevice(workspace, client)
const page = await client.showInFrame(OWN_DEVICE.url)
await page.waitFor(`!!document.querySelector('#preview-open')`)
await page.run(
  `window.changes = []; void orvoDesktopLocalPreview.subscribe(change => changes.push(change))`,
)

// biome-ignore lint/suspicious/noExplicitAny: each operation has an answer of its own
const call = (operation: string, input: unknown, from = page): Promise<any> =>
  from.run(`orvoDesktopLocalPreview.${operation}(${JSON.stringify(input)})`)
const open = (localPath: string) => call('open', { localPath, requestDirectoryAccess: true })
const read = (from: Page, url: string) =>
  from.run(
    url =>
      fetch(url).then(
        answer => answer.text(),
        () => 'failed',
      ),
    url,
  )

/** Whether an element of this kind loads the address. */
const loads = (from: Page, tag: string, url: string) =>
  from.run(
    ({ tag, url }) =>
      new Promise(resolve => {
        const element = Object.assign(document.createElement(tag), { src: url })
        element.onload = () => resolve(true)
        element.onerror = () => resolve(false)
        document.documentElement.append(element)
      }),
    { tag, url },
  )

/** Opens a file and shows it in a new child frame. */
async function show(file: string) {
  const { previewUrl } = await open(file)
  await loads(page, 'iframe', previewUrl)
  return { previewUrl, frame: await client.page(RegExp(new URL(previewUrl).host)) }
}

async function showInSample(file: string) {
  await page.run(`document.querySelector('#preview-path').value = ${JSON.stringify(file)}`)
  await page.click('#preview-open')
}

test('the sample page shows a report with its assets, and again when one of them changes', async () => {
  write('report/css/look.css', 'h1 { color: rgb(1, 2, 3) }')
  write('report/chart.svg', PICTURE)
  write('report/main.js', `document.title = 'scripted'`)
  const report = `<!doctype html><link rel="stylesheet" href="css/look.css">
    <h1>报告</h1><img src="chart.svg"><script type="module" src="main.js"></script>`
  await showInSample(write('report/季度 报告.html', report))
  const look = `[document.title, document.images[0].naturalWidth, getComputedStyle(document.querySelector('h1')).color].join()`
  await (await client.page(/revision=1/)).waitFor(`${look} === 'scripted,40,rgb(1, 2, 3)'`)

  write('report/css/look.css', 'h1 { color: rgb(4, 5, 6) }')
  await (await client.page(/revision=2/)).waitFor(`${look} === 'scripted,40,rgb(4, 5, 6)'`)
  const { resourceId, versionTag } = await page.run<Record<string, string>>('changes.at(-1)')
  const checked = { succ: true, available: true, revision: 2, versionTag }
  expect(await call('check', { resourceId, revision: 2 })).toEqual(checked)
  expect(await call('check', { resourceId, revision: 0 })).toEqual(refusal('FORBIDDEN'))

  fs.rmSync(write('report/季度 报告.html', ''))
  await expect.poll(() => page.text('#preview-state')).toBe('已删除')
})

test('the sample page shows an image and a video, which is served by ranges', async () => {
  await showInSample(write('picture.svg', PICTURE))
  await page.waitFor(`document.querySelector('#preview-view')?.naturalWidth === 40`)

  const film = await page.run(async () => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 64, height: 48 })
    const recorder = new MediaRecorder(canvas.captureStream(), { mimeType: 'video/webm' })
    const painting = setInterval(() => canvas.getContext('2d')!.fillRect(0, 0, 9, 9), 10)
    const parts: Blob[] = []
    recorder.ondataavailable = ({ data }) => parts.push(data) && data.size > 1 && recorder.stop()
    recorder.start(50)
    await new Promise(resolve => recorder.addEventListener('stop', resolve))
    clearInterval(painting)
    return [...new Uint8Array(await new Blob(parts).arrayBuffer())]
  })
  await showInSample(write('film.webm', Uint8Array.from(film)))
  await page.waitFor(`document.querySelector('#preview-view')?.videoWidth === 64`)
  const part = await page.run(async () => {
    const { src } = document.querySelector('video')!
    const answer = await fetch(src, { headers: { range: 'bytes=4-7' } })
    return [answer.status, ...new Uint8Array(await answer.arrayBuffer())]
  })
  expect(part).toEqual([206, ...film.slice(4, 8)])

  // Here Chromium has no viewer for it.
  await showInSample(write('letter.pdf', '%PDF-1.4'))
  await expect.poll(() => page.text('#preview-state')).toContain('文档编辑')
  await page.click('#preview-close')
})

test('documents elsewhere are asked for once, also through a linked folder; other files never', async () => {
  const folder = path.join(workspace.home, 'linked')
  fs.symlinkSync(fs.mkdtempSync(path.join(workspace.home, 'far-')), folder)
  const files = ['a.docx', 'b.pdf', 'c.txt', 'd.json'].map(name => path.join(folder, name))
  for (const file of files) fs.writeFileSync(file, 'content')
  const questions = () => client.evaluate(({ user }) => user.dialogs.length)

  expect(await open(files[3]!)).toEqual(refusal('LOCAL_FILE_UNAVAILABLE'))
  expect(await call('open', { localPath: files[0] })).toEqual(refusal('LOCAL_FILE_UNAVAILABLE'))
  expect(await open(files[0]!)).toEqual(refusal('DIRECTORY_AUTH_CANCELLED'))
  expect(await questions()).toBe(1)

  await client.evaluate(({ user }) => {
    const answer = Promise.withResolvers<{ button: string }>()
    Object.assign(globalThis, { allow: () => answer.resolve({ button: '允许访问' }) })
    user.answerDialog(answer.promise)
  })
  const both = Promise.all(files.slice(0, 2).map(open))
  await expect.poll(questions).toBe(2)
  await client.evaluate(() => (globalThis as unknown as { allow(): void }).allow())
  const opened = [...(await both), await open(files[2]!)]
  for (const { previewUrl } of opened) expect(await read(page, previewUrl)).toBe('content')
  expect(await questions()).toBe(2)
})

test('a previewed page gets nothing of what the user types beside it', async () => {
  const steal = `setInterval(() => document.querySelector('input').focus(), 5)`
  const file = write('thief.html', `<!doctype html><input autofocus><script>${steal}</script>`)
  const { frame, previewUrl } = await show(file)
  const typed = await client.evaluate(
    async ({ findFrame, user }, [preview, page]) => {
      await user.click(await user.find(findFrame(RegExp(preview!))!, 'input'))
      await user.type('a')
      // What the key allows ends with a timer of the page, long before anybody gets to a place beside it.
      const after = 'new Promise(resolve => setTimeout(resolve, 10))'
      await findFrame(RegExp(preview!))!.executeJavaScript(after)
      await user.click(await user.find(findFrame(RegExp(page!))!, '#preview-path'))
      for (const letter of 'bcdefg') {
        await user.type(letter)
        await new Promise(resolve => setTimeout(resolve, 20))
      }
      return findFrame(RegExp(page!))!.executeJavaScript(
        `document.querySelector('#preview-path').value`,
      )
    },
    [previewUrl, OWN_DEVICE.url].map(url => new URL(url).host),
  )
  expect(typed).toContain('bcdefg')
  expect(await frame.run(`document.querySelector('input').value`)).toBe('a')
})

test('work in a preview leaves clicks in it and beside it what they may do', async () => {
  // On a busy machine the timer may come so late that the time has rightly ended.
  const note = `void (onclick = ({ timeStamp }) => setTimeout(() => {
    if (performance.now() - timeStamp < 200)
      window.mayAsk = window.mayAsk !== false && navigator.userActivation.isActive
  }))`
  const { previewUrl, frame } = await show(
    write('form.html', `<!doctype html><button>a</button><input><script>${note}</script>`),
  )
  await frame.run(`window.heard = []; void (onmessage = ({ data }) => heard.push(data))`)
  await page.run(note)
  await client.evaluate(
    async ({ findFrame, user }, [preview, page]) => {
      const click = async (frame: string, selector: string, heldMs = 100) => {
        await user.press(await user.find(findFrame(RegExp(frame))!, selector))
        await new Promise(resolve => setTimeout(resolve, heldMs))
        await user.release()
      }
      await click(preview!, 'input')
      // The key ends what the click allows, so the page's timer comes first.
      const after = 'new Promise(resolve => setTimeout(resolve, 10))'
      await findFrame(RegExp(preview!))!.executeJavaScript(after)
      await user.type('a')
      await click(preview!, 'button')
      await click(preview!, 'button', 300) // as in a slow double click
      const mayAsk = () =>
        findFrame(RegExp(preview!))!.executeJavaScript('navigator.userActivation.isActive')
      while (await mayAsk()) await new Promise(resolve => setTimeout(resolve, 10))
      await click(page!, '#preview-path')
    },
    [previewUrl, OWN_DEVICE.url].map(url => new URL(url).host),
  )
  expect([await frame.run('mayAsk'), await page.run('mayAsk')]).toEqual([true, true])
  await frame.run(`postMessage('own')`)
  await frame.waitFor('heard.length > 0')
  expect(await frame.run('heard')).toEqual(['own'])
})

test.each([
  ['page.html', '<!doctype html><body>'],
  ['page.svg', PICTURE],
])('a hostile %s reaches neither neighbours, network nor bridge', async (name, content) => {
  write('hostile/notes.txt', 'window.secret = 1')
  write('hostile/own.svg', PICTURE)
  const link = write('hostile/link.svg', '')
  fs.rmSync(link)
  fs.symlinkSync(write('above.svg', PICTURE), link)
  const other = await open(write('other.svg', PICTURE))
  const { frame, previewUrl } = await show(write(`hostile/${name}`, content))
  await client.evaluate(({ mainWindow }) => {
    const refused: string[] = []
    Object.assign(globalThis, { refused })
    mainWindow().webContents.on('will-frame-navigate', ({ url, defaultPrevented }) => {
      if (defaultPrevented) refused.push(url)
    })
  })

  const reached = await frame.run(
    async ({ outside, other }) => {
      const make = (tag: string, properties: object) =>
        document.documentElement.appendChild(
          Object.assign(document.createElementNS('http://www.w3.org/1999/xhtml', tag), properties),
        )
      const load = (tag: string, src: string) =>
        new Promise((onload, onerror) => make(tag, { src, onload, onerror }))
      const attempts = {
        ownPicture: () => load('img', 'own.svg'),
        neighbour: () => fetch('notes.txt'),
        neighbourAsScript: () => load('script', 'notes.txt'),
        above: () => load('img', '..%2Fabove.svg'),
        link: () => load('img', 'link.svg'),
        otherPreview: () => load('img', other),
        fetch: () => fetch(outside, { mode: 'no-cors' }),
        image: () => load('img', outside),
        socket: () =>
          new Promise((onopen, onerror) =>
            Object.assign(new WebSocket(outside.replace('http', 'ws')), { onopen, onerror }),
          ),
        peer: () => new RTCPeerConnection(),
        bridge: () => Reflect.get(window, 'orvoDesktopBridge').external,
        parent: () => parent.document,
        popup: () => window.open(outside)!.closed,
        top: () => top!.location.replace(outside),
      }
      const outcomes = await Promise.allSettled(Object.values(attempts).map(async run => run()))
      ;(make('form', { action: outside }) as HTMLFormElement).submit()
      make('a', { href: `${outside}/link` }).click()
      return Object.keys(attempts).filter((_, index) => outcomes[index]!.status === 'fulfilled')
    },
    { outside: OUTSIDE, other: other.previewUrl },
  )
  expect(reached).toEqual(name === 'page.html' ? ['ownPicture'] : [])
  const refused = () => client.evaluate(() => Reflect.get(globalThis, 'refused'))
  await expect.poll(refused).toContain(`${OUTSIDE}/link`)
  await frame.run(`location.href = '${OUTSIDE}/script'`)
  await expect.poll(refused).toContain(`${OUTSIDE}/script`)
  expect(await frame.run('location.href')).toBe(previewUrl)
  expect(workspace.requests.filter(({ url }) => String(url).includes('outside'))).toEqual([])
  expect(await client.evaluate(({ shell }) => shell.opened)).toEqual([])
})

test('a link to another file leaves the preview as it is, and the page can load itself again', async () => {
  write('linked/page2.html', 'second')
  write('linked/own.svg', PICTURE)
  const links = [
    'page2.html',
    './',
    '?page=2',
    'own.svg',
    'missing.pdf',
    'own.svg" download="',
  ].map(href => `<a href="${href}">link</a>`)
  const { frame, previewUrl } = await show(write('linked/page.html', links.join('')))
  await frame.run('window.isSame = true')
  for (let link = 0; link < links.length; link++) {
    await frame.run(link => document.links[link]!.click(), link)
    await client.evaluate(async ({ mainWindow }) => {
      const { webContents } = mainWindow()
      if (webContents.isLoading())
        await new Promise<void>(resolve => webContents.once('did-stop-loading', resolve))
    })
    expect(await frame.run('[location.href, window.isSame]'), links[link]).toEqual([
      previewUrl,
      true,
    ])
  }
  await frame.run('void location.reload()')
  await frame.waitFor(`!window.isSame && document.links.length === ${links.length}`)
})

test("a foreign page loads no preview, and another computer's device gets none", async () => {
  const localPath = write('private.svg', PICTURE)
  const { previewUrl, resourceId } = await open(localPath)
  expect(await read(page, previewUrl)).toBe(PICTURE)
  const foreign = await openProbePage(client, 'https://foreign.example.test', page)
  const device = await openProbePage(client, SAMPLE_DEVICES[1]!.url, page)
  for (const from of [foreign, device]) expect(await read(from, previewUrl)).toBe('failed')
  await loads(foreign, 'iframe', previewUrl)
  const shown = await client.evaluate(({ findFrame }) =>
    findFrame(/foreign/)!.frames[0]!.executeJavaScript('document.documentElement.tagName'),
  )
  expect(shown).not.toBe('svg')

  expect(await foreign.run('typeof orvoDesktopLocalPreview')).toBe('undefined')
  expect(await call('open', { localPath }, device)).toEqual(refusal('FORBIDDEN'))
  expect(await call('release', resourceId, device)).toEqual({ succ: false })
  expect(await call('release', resourceId)).toEqual({ succ: true })
  expect(await read(page, previewUrl)).toBe('failed')
})

test('a link that turns into a download leaves the previews of its page', async () => {
  const { previewUrl } = await open(write('kept.txt', 'content'))
  workspace.route('GET *.work.orvodesk.test/report.bin', () => ({
    headers: { 'content-disposition': 'attachment' },
    body: 'report',
  }))
  const downloaded = client.evaluate(
    ({ session }) =>
      new Promise<void>(resolve => session.defaultSession.once('will-download', () => resolve())),
  )
  await page.run(`void (location.href = '/report.bin')`)
  await downloaded
  expect(await read(page, previewUrl)).toBe('content')
})

test('a login change revokes every preview, and the new login opens its own', async () => {
  const file = write('before.txt', 'content')
  const { previewUrl, resourceId } = await open(file)
  write('running/own.svg', PICTURE)
  const running = await show(write('running/page.html', '<!doctype html><body>'))
  expect(await loads(running.frame, 'img', 'own.svg?before')).toBe(true)
  await client.evaluate(
    ({ session }, { url, domain }) =>
      session.defaultSession.cookies.set({
        url,
        domain,
        name: 'T',
        value: 'sample-T-10002',
        secure: true,
        httpOnly: true,
      }),
    { url: `https://${deployment.workHost}`, domain: deployment.webDomain },
  )
  await expect
    .poll(() => page.run('changes'))
    .toContainEqual({ resourceId, revision: 2, eventType: 'revoked' })
  expect(await read(page, previewUrl)).toBe('failed')
  expect(await loads(running.frame, 'img', 'own.svg')).toBe(false)
  expect(await read(page, (await open(file)).previewUrl)).toBe('content')
})
