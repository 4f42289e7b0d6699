/**
 * The sample service's pages: a login, the launcher, and the device page in its frame. They are put together from the
 * files in `workspace/`, and like the real ones they forbid every script but their own, and `eval`.
 */
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import deployment from '../app/deployment.json' with { type: 'json' }
import { QUICK_CHAT } from './quick-chat-page.ts'
import type { Behaviour } from './routes.ts'
import { SAMPLE_USERS, type SampleDevice } from './samples.ts'
import { VOICE } from './voice-page.ts'

/** Such as a build writes into its pages, by which the client tells them from somebody's notice. */
export const BUILT_SCRIPT = '/assets/workspace-5a3c9e71.js'

const FOLDER = path.join(import.meta.dirname, 'workspace')

/** One of the things that a document can show, with the scripts that only work there. */
export interface Part {
  content: string
  scriptFiles?: string[]
  styleFiles?: string[]
}

export const loginPage = (): Part => ({
  content: `
<main class="alone">
  <h1>登录欧沃Desk</h1>
  <p>这是示例工作区，不连接正式服务，也不需要账号。</p>
  <form method="post" action="/login"><button>以示例用户登录</button></form>
</main>`,
})

const ENTRY_LOGIN = `
  <h1>登录欧沃Desk</h1>
  <p>这是示例工作区，不连接正式服务，也不需要账号。</p>
  <footer>${SAMPLE_USERS.map(
    ({ uid, nickname }) =>
      `<form method="post" action="/login?uid=${uid}"><button id="login-${uid}">以${nickname}登录</button></form>`,
  ).join('')}</footer>`

const ENTRY_BINDING = `
  <h1>绑定这台电脑</h1>
  <div id="binding">
    <progress id="progress" max="100" value="0"></progress>
    <p><span id="status"></span> <code id="code"></code></p>
  </div>
  <footer>
    <button id="retry" hidden>重试</button><button id="cancel" hidden>取消</button><button id="sign-out">退出登录</button>
    <button id="unbind" hidden>解除原来的绑定</button>
  </footer>`

export const entryPage = (isLoggedIn: boolean): Part => ({
  content: `
<main class="alone">${isLoggedIn ? ENTRY_BINDING : ENTRY_LOGIN}
  <p id="notice" role="status"></p>
</main>
<dialog id="conflict">
  <h2>该设备已被绑定</h2>
  <p>这台电脑属于另一个账号。请退出登录，再用那个账号登录。</p>
  <form method="dialog"><button>知道了</button></form>
</dialog>`,
  scriptFiles: ['entry.js'],
})

/** The device page lies on a host of its own. */
export const launcherPage = (device: SampleDevice | undefined): Part => ({
  content: device
    ? `<iframe title="工作区" src="${device.url}?vm_target=elec&amp;status=${device.status}"></iframe>`
    : '<main class="alone"><h1>没有可用的设备</h1><p>示例账号下还没有设备。</p></main>',
})

/** Every file in `workspace/sections/` adds the section of one capability. */
const devicePage = (): Part => ({
  content: `
<main>
  <h1>示例工作区</h1>
  <p>这里代替正式的工作区页面，用来试用客户端。<a href="/chat">任务和对话</a></p>
  <div id="sections"></div>
</main>`,
  scriptFiles: [
    'ball-context.js',
    'document-view.js',
    'device.js',
    'board.js',
    ...fs.readdirSync(path.join(FOLDER, 'sections')).map(name => `sections/${name}`),
  ],
})

/** The tasks with their chats and files. To open a file it needs a client. */
const chatPage = (): Part => ({
  content: '<dizevozo-app></dizevozo-app>',
  scriptFiles: ['ball-context.js', 'document-view.js', 'chat.js'],
  styleFiles: ['chat.css'],
})

/**
 * The document of a device's host. Only the pages where the user works send a heartbeat, not quick chat or the voice
 * card.
 */
export function deviceShell({ pages, startsInChat }: Pick<Behaviour, 'pages' | 'startsInChat'>) {
  const withHeartbeat = (part: Part): Part =>
    pages === 'normal'
      ? { ...part, scriptFiles: [...(part.scriptFiles ?? []), 'heartbeat.js'] }
      : part
  const [chat, board] = [withHeartbeat(chatPage()), withHeartbeat(devicePage())]
  return shell(startsInChat ? { chat, board } : { board, chat })
}

/**
 * A host answers every address with the same document, like the real workspace: the client stores it once, and shows it
 * for all of them when there is no network. The first part is the one for every address that names none.
 */
export function shell(parts: Record<string, Part>) {
  const all = Object.entries({ ...parts, 'quick-chat': QUICK_CHAT, voice: VOICE })
  const templates = all.map(
    ([name, { content, styleFiles = [] }]) =>
      `<template data-part="${name}"><style>${styleFiles.map(read).join('\n')}</style>${content}</template>`,
  )
  const scripts = all.flatMap(([name, { scriptFiles = [] }]) =>
    scriptFiles.map(file => `if (sample.part === '${name}') {\n${read(file)}\n}`),
  )
  const built = `<script type="module" async src="${BUILT_SCRIPT}"></script>`
  return buildPage([...templates, built].join('\n'), [read('shell.js'), ...scripts])
}

/** Each script is a module of its own, so that one that fails leaves the others working. */
export const page = (content: string, scriptFiles: string[] = []) =>
  buildPage(content, scriptFiles.map(read))

function buildPage(content: string, ownScripts: string[]) {
  const scripts = [read('sample.js'), read('title-bar.js'), ...ownScripts]
  const hashes = scripts.map(script => `'sha256-${hash(script)}'`)
  return `<!doctype html>
<html lang="zh-CN" data-entry="https://${deployment.bootstrapEntryHost}/">
<meta charset="utf-8">
<meta http-equiv="content-security-policy" content="script-src 'self' ${hashes.join(' ')}">
<meta name="google" content="notranslate">
<meta name="viewport" content="width=device-width">
<title>欧沃Desk 示例工作区</title>
<style>${read('style.css')}</style>
<body>
<header hidden><b>欧沃Desk 示例工作区</b></header>
${content}
${scripts.map(script => `<script type="module">${script}</script>`).join('\n')}
</html>
`
}

/** A browser hashes a script after it has turned Windows line ends into plain ones. */
const read = (file: string) =>
  fs.readFileSync(path.join(FOLDER, file), 'utf8').replaceAll('\r\n', '\n')

const hash = (text: string) => createHash('sha256').update(text).digest('base64')
