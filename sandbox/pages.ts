/** The sample service's pages: a login, the launcher, and the device page in its frame. */
import type { SampleDevice } from './samples.ts'

export const loginPage = () =>
  page(`
<main>
  <h1>登录欧沃Desk</h1>
  <p>这是示例工作区，不连接正式服务，也不需要账号。</p>
  <form method="post" action="/login"><button>以示例用户登录</button></form>
</main>`)

/** The device page lies on a host of its own. */
export const launcherPage = (device: SampleDevice | undefined) =>
  page(
    device
      ? `<iframe title="工作区" src="${device.url}?vm_target=elec&amp;status=${device.status}"></iframe>`
      : '<main><h1>没有可用的设备</h1><p>示例账号下还没有设备。</p></main>',
  )

export const devicePage = (hasHeartbeat: boolean) =>
  page(`
<main>
  <h1>示例工作区</h1>
  <p>这里代替正式的工作区页面，用来试用客户端。</p>
  <dl>
    <dt>设备</dt><dd id="device"></dd>
    <dt>客户端版本</dt><dd id="version"></dd>
  </dl>
</main>
<script>
  document.querySelector('#device').textContent = location.hostname.split('.')[0]
  document.querySelector('#version').textContent = window.external.GetVersion?.() || '未在客户端中打开'
  const beat = () => top.postMessage({ action: 'dizevozo_alive' }, '*')
  if (${hasHeartbeat} && window !== top) {
    beat()
    setInterval(beat, 2000)
  }
</script>`)

const page = (content: string) => `<!doctype html>
<html lang="zh-CN">
<meta name="google" content="notranslate">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>欧沃Desk 示例工作区</title>
<style>${STYLE}</style>
<body>
<header hidden><b>欧沃Desk 示例工作区</b></header>
${content}
<script>${TITLE_BAR}</script>
</html>
`

const STYLE = `
  :root { color-scheme: light dark; font: 16px/1.6 system-ui, "PingFang SC", "Microsoft YaHei", sans-serif }
  body { margin: 0; height: 100vh; display: flex; flex-direction: column;
    background: light-dark(#f7f8fa, #1c1f23); color: light-dark(#1f2329, #e6e8eb) }
  header:not([hidden]) { display: flex; align-items: center; user-select: none;
    border-bottom: 1px solid light-dark(#dfe2e6, #363b42) }
  header b { flex: 1; padding: 0.4rem 1rem; font-size: 0.875rem; font-weight: 500 }
  header button { width: 3rem; height: 2.25rem; border: 0; background: none; color: inherit; font: inherit }
  header button:hover { background: light-dark(#e6e8eb, #363b42) }
  iframe { flex: 1; border: 0 }
  main { margin: auto; padding: 2rem; width: min(28rem, 100% - 4rem) }
  h1 { margin: 0; font-size: 1.5rem; font-weight: 600 }
  p, dt { color: light-dark(#5c6570, #a5adb7) }
  dl { display: grid; grid-template-columns: auto 1fr; gap: 0.5rem 1.5rem }
  dd { margin: 0; overflow-wrap: anywhere }
  form button { padding: 0.5rem 1.25rem; border: 0; border-radius: 0.5rem; font: inherit;
    background: #2563c9; color: white; cursor: pointer }
`

/** The client's window has no frame of its own on Windows and Linux: its page draws one. */
const TITLE_BAR = `
  const client = window.external
  const control = (cmd, action, then) => client.AppCmd('', '', 'NativeBrowserControl',
    JSON.stringify({ cmd, action }), '', (_status, answer) => then?.(JSON.parse(answer).succ))
  if (client.AppCmd && window === top) {
    const bar = document.querySelector('header')
    const button = (sign, label, onclick) =>
      bar.append(Object.assign(document.createElement('button'), { textContent: sign, title: label, onclick }))
    if (!navigator.platform.startsWith('Mac')) {
      button('–', '最小化', () => control('window_minimize'))
      button('□', '最大化', () => control('window_is_maximized', '', isMaximized =>
        control(isMaximized ? 'window_restore' : 'window_maximize')))
      button('×', '关闭', () => control('window_close'))
    }
    bar.firstChild.onpointerdown = () => control('window_move', 'down')
    bar.firstChild.onpointerup = () => control('window_move', 'up')
    bar.hidden = false
  }
`
