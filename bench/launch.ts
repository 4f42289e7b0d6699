/** How long another program waits for the client: the proxy command, a later launch's content, and a hostile chat export. */
import { execFileSync } from 'node:child_process'
import path from 'node:path'
import { buffer } from 'node:stream/consumers'
import zlib from 'node:zlib'
import yazl from 'yazl'
import { BUILD_FOLDER } from '../scripts/build-folder.ts'
import { createWorkspace } from '../tests/harness/workspace.ts'
import {
  attachArguments,
  DRAFT,
  devices,
  PROXY_ENVELOPE,
  sampleFile,
  shareLink,
  systemShareArguments,
} from '../tests/launch-content.ts'
import { type Bench, median } from './harness/bench.ts'

type Inspection = typeof import('../app/src/launch/chat-export/inspect.ts')

const LAUNCHES = 11
/** Each makes a plain pattern for its rule backtrack. */
const HOSTILE_CHATS = {
  'blanks in a link': `·[链接]${' '.repeat(65_000)}x`,
  'many addresses': `·[链接]${'http://'.repeat(9000)} x`,
  'dots in a title': `·[链接]x${'.'.repeat(65_000)}x http://a.test`,
  'a long foreign host': `·[链接]http://${String.fromCharCode(...Array.from({ length: 20_000 }, (_, index) => 0x4e00 + index))}`,
  'senders without a date': '\u2028·'.repeat(13_000),
  'blank lines': `·x${'\n '.repeat(32_000)}x`,
}

export default async function (bench: Bench) {
  await measureProxyCommand(bench)
  await measureHostileChats(bench)
  await measureDeliveries(bench)
}

async function measureProxyCommand({ compare, folder }: Bench) {
  const empty = sampleFile(path.join(folder, 'empty.cjs'), '').path
  const preload = path.join(import.meta.dirname, 'harness', 'installer-command.cjs')
  const run = (script: string) =>
    execFileSync(
      process.execPath,
      ['--require', preload, script, '--orvodesk-proxy', PROXY_ENVELOPE],
      {
        env: { HOME: folder, ORVODESK_CREDENTIAL_KEY: '5a'.repeat(32) },
        stdio: 'pipe',
      },
    )
  const main = path.join(BUILD_FOLDER, 'index.js')
  if (!run(main).includes('ORVO_SN_SRC')) throw new Error('The proxy command has no device data')
  await compare('--orvodesk-proxy as Windows', {
    ours: () => run(main),
    bare: () => run(empty),
    rounds: 41,
    limit: { ratio: 1.5 },
  })
}

async function measureHostileChats({ compare, load }: Bench) {
  const { inspectWechatZip } = load<Inspection>('src/launch/chat-export/inspect')
  for (const [name, content] of Object.entries(HOSTILE_CHATS)) {
    const zip = new yazl.ZipFile()
    zip.addBuffer(Buffer.from(content), 'chat_log.txt')
    zip.end()
    const archive = await buffer(zip.outputStream)
    const packed = zlib.deflateRawSync(content)
    await compare(`a chat export of 64 KiB with ${name}`, {
      ours: () => inspectWechatZip(archive, '微信分享.zip'),
      bare: () => zlib.inflateRawSync(packed).toString().split('\n'),
      limit: { value: 50 },
    })
  }
}

/** From the launch's arrival in the main process to the page's callback, beside a script that is sent to the same frame. */
async function measureDeliveries({ report }: Bench) {
  const workspace = await createWorkspace({ platform: 'win32', devices })
  try {
    const client = await workspace.start({ signedIn: true })
    const page = await client.devicePage()
    const address = await page.run(`window.onDesktopFilesDrop = window.onDesktopShareOpen = () => {
      window.calledAt = Date.now()
    }; location.href`)
    const file = sampleFile(path.join(workspace.home, 'a.txt'), 'text').path

    async function timeOf(args: string[] | null) {
      const arrivedAt = await client.evaluate(
        async ({ app, findFrame }, { args, address }) => {
          const frame = findFrame(new RegExp(new URL(`${address}`).host))!
          await frame.executeJavaScript('window.calledAt = 0')
          const arrivedAt = Date.now()
          if (args) app.emit('second-instance', {}, ['app', ...args], '')
          else await frame.executeJavaScript('onDesktopShareOpen()')
          return arrivedAt
        },
        { args, address },
      )
      return Number(await page.waitFor('window.calledAt')) - arrivedAt
    }

    const launches = {
      'a share link': [shareLink('title')],
      'a file attach, its read included': attachArguments({ ...DRAFT, paths: [file] }),
      'a system share, its prompt request included': systemShareArguments('send', {
        query: 'text',
      }),
    }
    for (const [name, args] of Object.entries(launches)) {
      const [ours, bare]: [number[], number[]] = [[], []]
      for (let round = 0; round < LAUNCHES; round++) {
        ours.push(await timeOf(args))
        bare.push(await timeOf(null))
      }
      report(name, { ours: median(ours), bare: median(bare), limit: { value: 100 } })
    }
  } finally {
    await workspace.remove()
  }
}
