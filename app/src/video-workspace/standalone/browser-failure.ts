/** Says in one line why the browser that draws films doesn't start, and what the user can do. */
import { stripVTControlCharacters } from 'node:util'
import { errorMessage } from '../../lib/coded-error'

/** An environment variable. With "off" the browser runs without its sandbox: only the user can say if a film is trusted. */
export const SANDBOX_SETTING = 'ORVODESK_FILM_BROWSER_SANDBOX'

const REASONS: [RegExp, (found: string) => string][] = [
  [
    /error while loading shared libraries: ([^\s:]+)/,
    library => `浏览器缺少系统库 ${library}，请用系统的软件包管理器安装，再重新打开编辑器`,
  ],
  [
    /No usable sandbox|SUID sandbox helper|Failed to move to new namespace/,
    () =>
      `系统不允许浏览器启用沙盒。如果信任此视频的代码，请设置环境变量 ${SANDBOX_SETTING}=off，再重新打开编辑器`,
  ],
]
/** Playwright's messages go on with everything that it has done and that the browser has written. */
const WITH_LOG = /^(.*)\n[\s\S]*Call log:/
const BROWSER_ERROR = /\[err\] (.*)/g

/** Takes the errors of both browsers, the one for pictures and the one for exports. */
export function explainBrowserFailure(error: unknown): never {
  const message = stripVTControlCharacters(errorMessage(error))
  for (const [pattern, describe] of REASONS) {
    const found = pattern.exec(message)
    if (found) throw new Error(describe(found[1]!))
  }
  const summary = WITH_LOG.exec(message)?.[1]
  throw summary ? new Error([...message.matchAll(BROWSER_ERROR)].at(-1)?.[1] ?? summary) : error
}
