/** An agent's command through the endpoint, beside a bare relay to the same debugger; and what 200 tabs leave behind. */
import { SAMPLE_DEVICES } from '../sandbox/samples.ts'
import { SAMPLE_SITE } from '../sandbox/services/browsing.ts'
import { agentAddress, connectAgent } from '../tests/agent.ts'
import type { Client } from '../tests/client.ts'
import { openProbePage, serveProbePage } from '../tests/harness/probe-page.ts'
import { until } from '../tests/harness/until.ts'
import { createWorkspace } from '../tests/harness/workspace.ts'
import type { Bench } from './harness/bench.ts'

const COMMANDS = 200
const TABS = 200

export default async function ({ compare, report }: Bench) {
  const workspace = await createWorkspace({ platform: 'win32' })
  try {
    serveProbePage(workspace)
    const client = await workspace.start()
    const page = await openProbePage(client, SAMPLE_DEVICES[1]!.url)
    // The name registered here is the one in the agent's address below, so this has to come first.
    await page.waitFor(`orvoDesktopBrowser.registerSession('bench')`)
    const agent = await connectAgent(agentAddress(workspace.ports.cdp, 'bench'))
    const { targetId } = await agent.call('Target.createTarget', { url: SAMPLE_SITE })
    // Waits for the tab's page before the agent attaches to it.
    await client.page(/^https:\/\/sites\./)
    const { sessionId } = await agent.attach(targetId)
    const { targetInfo } = await agent.call('Target.getTargetInfo', { targetId })
    // The relay gets the tab's own id, so both sides talk to the same page.
    const bare = await connectAgent(await startBareRelay(client, targetInfo.orvoTabId))

    // Each command waits for the answer to the one before, so this measures round trips.
    // Evaluating '1' costs the page next to nothing, which leaves the transport as the larger
    // part.
    const repeat =
      ({ call }: typeof agent) =>
      async () => {
        for (let count = 0; count < COMMANDS; count++)
          await call('Runtime.evaluate', { expression: '1' }, sessionId)
      }
    // The same function serves both sides: the relay passes on just the method and its parameters,
    // and takes no notice of the session id.
    const sides = { ours: repeat(agent), bare: repeat(bare) }
    // With the warm-up that makes 22 rounds, or 4400 commands a side.
    await compare(`${COMMANDS} protocol commands`, { ...sides, rounds: 21, limit: { ratio: 1.2 } })

    // The first tab and the relay stay open until the end, so they count before and after alike.
    const before = await countHeld(client)
    for (let count = 0; count < TABS; count++) {
      const tab = await agent.call('Target.createTarget')
      // Attaching and evaluating takes the tab through a real use, so that what a session sets up
      // also has to be cleared away.
      await (await agent.attach(tab.targetId)).evaluate('1')
      await agent.call('Target.closeTarget', tab)
    }
    // The answer to closeTarget may come before the page is gone. This waits for the pages alone;
    // whatever else remains shows in the next count.
    await until('the tabs to go', async () => (await countHeld(client)).pages <= before.pages)
    const { held } = await countHeld(client)
    // At a ratio of 1 nothing may be added: 61 held after 60 before is already over.
    report(`pages, views, listeners, timers after ${TABS} tabs`, {
      ours: held,
      bare: before.held,
      unit: '',
      limit: { ratio: 1 },
    })
  } finally {
    await workspace.remove()
  }
}

function startBareRelay(client: Client, pageId: number) {
  return client.evaluate(async ({ app, webContents }, pageId) => {
    // The function runs in the main process without this module's imports. It makes its own
    // require, which resolves from the app's folder and so finds the app's ws.
    const require = process
      .getBuiltinModule('node:module')
      .createRequire(`${app.getAppPath()}/index.js`)
    const { WebSocketServer }: typeof import('ws') = require('ws')
    // The relay doesn't attach the debugger itself. It relies on the endpoint having done so,
    // which is why it starts after agent.attach.
    const inspector = webContents.fromId(pageId)!.debugger
    // Port 0 lets the system choose a free port, which can be read once the server is listening.
    const server = new WebSocketServer({ host: '127.0.0.1', port: 0 })
    server.on('connection', socket =>
      socket.on('message', async data => {
        // The id goes back with the result, so that the caller can match the answer to its
        // command.
        const { id, method, params } = JSON.parse(String(data))
        socket.send(JSON.stringify({ id, result: await inspector.sendCommand(method, params) }))
      }),
    )
    await new Promise(resolve => server.once('listening', resolve))
    return `ws://127.0.0.1:${(server.address() as { port: number }).port}`
  }, pageId)
}

/**
 * Returns the pages by themselves, to wait for, and the sum of everything, to report. The sum
 * includes the client's own windows and timers, so it means something only beside an earlier
 * count.
 */
function countHeld(client: Client) {
  return client.evaluate(({ mainWindow, session, webContents }) => {
    const window = mainWindow()
    const emitters: NodeJS.EventEmitter[] = [
      window,
      window.webContents,
      session.fromPartition('persist:orvo-embedded-browser'),
    ]
    const listeners = emitters.flatMap(one => one.eventNames().flatMap(name => one.listeners(name)))
    // Node lists one 'Timeout' for each timer that keeps the process alive; timers that were
    // unref'd are missing here.
    const timers = process.getActiveResourcesInfo().filter(kind => kind === 'Timeout')
    const pages = webContents.getAllWebContents().length
    return {
      pages,
      held: pages + window.contentView.children.length + listeners.length + timers.length,
    }
  })
}
