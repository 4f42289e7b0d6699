/** Asks the client to look for updates, and lists what it found. */

sample.section('updates', '更新', ({ row, button }) => {
  const showFound = row('found', '可用更新')
  const showErrors = row('errors', '问题')
  const list = (items, describe) => items.map(describe).join('、') || '无'

  button('check', '检查更新', async () => {
    showFound('正在检查')
    const { updates, errors } = await sample.command('CheckUpdates')
    showFound(list(updates, ({ name, appName, version }) => `${name ?? appName} ${version}`))
    showErrors(
      list(errors, ({ name, appName, kind, code }) => `${name ?? appName ?? kind} ${code}`),
    )
  })
})
