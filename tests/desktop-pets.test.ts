import fs from 'node:fs'
import path from 'node:path'
import { describe, expect, test } from 'vitest'
import { samplePetPackage } from '../sandbox/pets/sample-pet.ts'
import { SAMPLE_DEVICES } from '../sandbox/samples.ts'
import { openWorkspace, quit, shareClient, until, type Workspace } from './client.ts'
import { BALL, floatingWindowsOf, pointAt } from './floating-windows.ts'

const CARDS = /cards\.html$/
const ANY_PORT = { 'status-server:DEFAULT_PORT': 0 }
const VISIBLE_CARDS = `[...document.querySelectorAll('.card:not([hidden]) .title')].map(title => title.textContent)`

const credentialFile = ({ stateFolder }: Workspace) =>
  path.join(stateFolder, 'desktop', 'desktop-pets', 'bridge.json')

describe.each(['win32', 'darwin'] as const)('as %s', async platform => {
  const { workspace, client } = await shareClient({
    platform,
    signedIn: true,
    devices: SAMPLE_DEVICES.slice(1),
    hurry: ANY_PORT,
  })
  const { click, hidden, shown, windowOf } = floatingWindowsOf(client)
  const device = () => client.devicePage()
  const press = async (button: string) => (await device()).click(`#${button}`)
  const petLine = async () => (await device()).text('#pets-state')
  const inCards = async <Result>(code: string) => (await client.page(CARDS)).run<Result>(code)
  const inBall = async (code: string) => (await client.page(BALL)).run(code)

  /** As an agent does. The token is read anew: it changes with the account. */
  function post(route: string, type: string, body: string | Buffer) {
    const { url, token } = JSON.parse(fs.readFileSync(credentialFile(workspace), 'utf8'))
    const headers = { authorization: `Bearer ${token}`, 'content-type': type }
    return fetch(url + route, { method: 'POST', headers, body: body as string })
  }
  const postStatus = async (status: object) =>
    (await post('/status', 'application/json', JSON.stringify(status))).status

  const settled = (mode: string) =>
    until(`${mode} cards`, () =>
      inCards(`!!document.querySelector('[data-mode=${mode}]:not([data-animating])')`),
    )

  /** Moves the pointer until it arrives: the window ignores it until its page has measured the present list. */
  const hover = (selector: string) =>
    until(`the pointer on ${selector}`, async () => {
      const point = await client.evaluate(
        ({ user, findFrame }, { cards, selector }) => user.find(findFrame(cards)!, selector),
        { cards: CARDS, selector },
      )
      await pointAt(client, point)
      return inCards(`document.querySelector('${selector}').matches(':hover')`)
    })

  async function clickCards(selector: string) {
    await hover(selector)
    await click(CARDS, selector)
  }

  test('a WebP preset takes the place of the ball, moves, and takes clicks only on its body', async () => {
    await press('ball-context')
    await expect.poll(async () => (await device()).text('#ball-state')).toBe('已开启')
    await inBall(`{
      const { drawImage } = CanvasRenderingContext2D.prototype
      const askForFrame = requestAnimationFrame
      Object.assign(window, { sizesWithoutPet: new Set(), asked: 0, drawn: 0 })
      new MutationObserver(() => pet.hidden && sizesWithoutPet.add(ball.offsetHeight))
        .observe(ball, { attributes: true })
      CanvasRenderingContext2D.prototype.drawImage = function (...args) {
        drawn++
        drawImage.apply(this, args)
      }
      window.requestAnimationFrame = draw => (asked++, askForFrame(draw))
    } 0`)
    await press('pets-preset')
    await expect.poll(petLine).toBe('mochi 144 显示中')
    const pictures = new Set()
    await until('three frames', async () => pictures.add(await inBall('pet.toDataURL()')).size > 3)
    expect(await inBall('[...sizesWithoutPet].filter(height => height !== 52)')).toEqual([])
    await until('a second of moves', () => inBall('drawn > 6'))
    expect(await inBall('asked / drawn')).toBeLessThan(3)

    const { x, y, width, height } = await shown(BALL)
    expect(height).toBe(156)
    const ballHears = async (point: { x: number; y: number }) => {
      await inBall('window.heard = false; onmousedown = () => { heard = true }; 0')
      await pointAt(client, point)
      await client.evaluate(({ user }, point) => user.press(point).catch(() => {}), point)
      await client.evaluate(({ user }) => user.release())
      return inBall('heard')
    }
    expect(await ballHears({ x: x + 8, y: y + 8 })).toBe(false)
    expect(await ballHears({ x: x + Math.round(width / 2), y: y + 100 })).toBe(true)
    await shown(/floating_qa/)
    await click(BALL, '#ball')
    await hidden(/floating_qa/)
  })

  test("an agent's status shows until the page reports; its cards fold, unfold, open and go", async () => {
    const hasPictures = `state => JSON.stringify(state).includes('data:image')`
    await (await device()).run(`{
      orvoDesktopPets.subscribe(state => { window.petState = state })
    } 0`)
    expect(await postStatus({ state: 'running', taskId: 'agent', title: '来自代理' })).toBe(200)
    await shown(CARDS)
    await (await device()).waitFor(`window.petState?.cards.length === 1`)
    expect(await (await device()).run(`(${hasPictures})(petState.selectedPet)`)).toBe(true)
    for (const run of [inBall, inCards])
      expect(await run(`floatingBall.getState().then(${hasPictures})`)).toBe(false)
    expect(await inCards(VISIBLE_CARDS)).toEqual(['来自代理'])
    await clickCards('.summary')
    await expect
      .poll(() => inCards(`document.querySelector('.progress').textContent`))
      .toMatch(/^暂时无法打开/)

    for (const state of ['running', 'failed', 'success', 'needs_input'])
      await press(`pets-${state}`)
    await expect
      .poll(() => inCards(`document.querySelector('.summary').ariaLabel`))
      .toBe('展开 4 项活动')
    expect(await inCards(VISIBLE_CARDS)).toEqual(['预订下周的差旅'])
    expect(await postStatus({ state: 'running' })).toBe(409)
    await settled('collapsed')
    await clickCards('.summary')
    await settled('expanded')
    expect(await inCards(VISIBLE_CARDS)).toHaveLength(4)

    await clickCards('[data-state=success] .summary')
    await expect
      .poll(async () => (await client.page()).run('window.__orvoFloatingOpenMainTarget'))
      .toEqual({ sessionId: 'task-success', sessionKey: 'key-success' })
    await expect.poll(() => inCards(VISIBLE_CARDS)).toHaveLength(3)
    await settled('expanded')
    await clickCards('.collapse')
    await settled('collapsed')
    await hover('.summary')
    await clickCards('.close')
    await hidden(CARDS)
  })

  test('quick chat keeps clear of the cards, and lies above one that appears later', async () => {
    const chatTakes = async (point: { x: number; y: number }) => {
      const chat = await client.page(/floating_qa/)
      await chat.run('window.heard = false; onmousedown = () => { heard = true }; 0')
      await pointAt(client, point)
      await client.evaluate(({ user }, point) => user.press(point).catch(() => {}), point)
      await client.evaluate(({ user }) => user.release())
      return chat.run('heard')
    }
    await click(BALL, '#ball')
    const first = await shown(/floating_qa/)
    await press('pets-running')
    const cards = await shown(CARDS)
    const card = await inCards<DOMRect>(
      `(({ x, y, width, height }) => ({ x, y, width, height }))(document.querySelector('.card').getBoundingClientRect())`,
    )
    const onCard = { x: cards.x + card.x + 30, y: cards.y + card.y + card.height / 2 }
    expect(onCard.x).toBeLessThan(first.x + first.width)
    expect(await chatTakes(onCard)).toBe(true)

    await click(BALL, '#ball')
    await hidden(/floating_qa/)
    await click(BALL, '#ball')
    const second = await shown(/floating_qa/)
    expect(second.x + second.width).toBeLessThan(cards.x + card.x)
    await click(BALL, '#ball')
    await hidden(/floating_qa/)
  })

  test("a crashed cards page is replaced, and a reloaded page's cards go", async () => {
    await press('pets-running')
    const { id } = await shown(CARDS)
    await client.evaluate(
      ({ BrowserWindow }, id) => BrowserWindow.fromId(id)!.webContents.forcefullyCrashRenderer(),
      id,
    )
    await until('new cards', async () => (await shown(CARDS)).id !== id)
    await client.evaluate(({ mainWindow }) => mainWindow().webContents.reload())
    await hidden(CARDS)
  })

  test('pets come from a file and from an agent; the pet is sized, hidden, woken and put away', async () => {
    const [own, made] = await Promise.all(
      ['own', 'made'].map(id => samplePetPackage({ id, encoding: 'png' })),
    )
    const file = path.join(workspace.home, 'own.zip')
    fs.writeFileSync(file, own!)
    await client.evaluate(({ user }, file) => user.answerDialog({ paths: [file] }), file)
    await press('pets-import')
    await expect.poll(petLine).toBe('own 144 显示中')
    expect((await post('/pets/register', 'application/zip', made!)).status).toBe(200)
    await (await device()).run(`orvoDesktopPets.invoke('SelectDesktopPet', { petId: 'made' })`)
    await press('pets-larger')
    await expect.poll(() => windowOf(BALL)).toMatchObject({ height: 172 })

    await click(BALL, '#ball', 'right')
    await expect
      .poll(async () => (await client.page(/menu\.html$/)).text('[data-action=hide]'))
      .toMatch(/^收起宠物/)
    await click(/menu\.html$/, '[data-action=hide]')
    await hidden(BALL)
    await expect.poll(petLine).toBe('made 160 已收起')
    await press('pets-show')
    await shown(BALL)
    await press('pets-restore')
    await expect.poll(() => windowOf(BALL)).toMatchObject({ width: 64, height: 64 })
    await expect
      .poll(() => inBall('[pet.hidden, ball.className, ball.offsetWidth]'))
      .toEqual([true, '', 52])
  })
})

test("without an account the install channel's default pet comes by itself, and again after a restart", async () => {
  const workspace = await openWorkspace({ platform: 'win32', packaged: true })
  workspace.machine.write('registry', { 'HKCU\\Software\\Orvodesk': { InstallChannel: 'harbor' } })
  // Without an answer in time the client takes another channel, or no pet.
  const patience = { INSTALL_CHANNEL_TIMEOUT_MS: 60_000, CLOUD_CONFIG_TIMEOUT_MS: 60_000 }
  const first = await workspace.start({ hurry: { ...ANY_PORT, ...patience } })
  await first.written('channel_pet_default outcome=success')
  expect(await quit(first)).toBe(0)
  expect(fs.existsSync(credentialFile(workspace))).toBe(false)

  const second = await workspace.start({ hurry: ANY_PORT })
  await second.written('pet_restore pet_id="mochi" outcome=success')
  await expect.poll(() => floatingWindowsOf(second).windowOf(BALL)).toMatchObject({ height: 156 })
})
