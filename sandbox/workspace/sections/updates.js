/** Asks the client to look for updates, lists what it found, and follows the client's own update to its install. */

const STATUSES = {
  idle: '无更新',
  checking: '正在检查',
  downloading: '正在下载',
  ready: '可以安装',
  installing: '正在安装',
  failed: '下载失败',
}

sample.section('updates', '更新', async ({ row, button }) => {
  const showVersion = row('version', '当前版本')
  const showStatus = row('status', '客户端更新')
  const showFound = row('found', '可用更新')
  const showErrors = row('errors', '问题')
  // An empty list reads as "无" rather than as a blank row.
  const list = (items, describe) => items.map(describe).join('、') || '无'

  // Serves both the first read and the client's later notices, which therefore need the same
  // fields.
  function show({ status, currentVersion, targetVersion, errorCode }) {
    showVersion(currentVersion)
    // Parts that are missing are dropped: `ready` with target 2.0 and no error gives "可以安装 2.0".
    showStatus([STATUSES[status], targetVersion, errorCode].filter(Boolean).join(' '))
  }

  button('check', '检查更新', async () => {
    showFound('正在检查')
    const { updates, errors } = await sample.command('CheckUpdates')
    showFound(list(updates, ({ name, appName, version }) => `${name ?? appName} ${version}`))
    // An error need not name a program, so its `kind` is the last resort.
    showErrors(
      list(errors, ({ name, appName, kind, code }) => `${name ?? appName ?? kind} ${code}`),
    )
  })
  button('install', '立即更新', async () => {
    const { error } = await sample.command('InstallAppUpdateNow')
    showErrors(error?.code ?? '无')
  })

  // Registered before the first read, so a change in between is not lost. Where the client lacks
  // this hook, the status is read just once.
  window.external.onAppUpdateStatus?.(show)
  show(await sample.command('GetAppUpdateStatus'))
})
