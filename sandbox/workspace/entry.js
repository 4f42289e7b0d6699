/** The entry site: signs the user in, binds this computer, and goes on to its device page. */

const POLL_MS = 200
const PHASES = {
  waiting_auth_cookie: '正在确认登录状态…',
  checking_device: '正在检查设备…',
  binding: '正在绑定这台电脑…',
  syncing_core: '正在同步本地核心…',
  waiting_device: '正在等待设备上线…',
  syncing_browser_cookie: '正在同步登录状态…',
}
const STATES = {
  recoverable_timeout: '设备还没有上线，仍在后台等待。',
  ready: '绑定完成，正在打开工作区…',
  failed: '绑定没有完成。',
  account_conflict: '这台电脑已绑定到其他账号。',
  cancelled: '已取消绑定。',
}

const element = id => document.getElementById(id)
let task

// The link's ending picks the reaction: one ending only shows a notice, the other opens the
// conflict dialog and then tells the client that it is on screen.
window.openUrlCallback = link => {
  if (link.endsWith('/show-window')) element('notice').textContent = '请登录后继续。'
  if (link.endsWith('/account-conflict')) {
    element('conflict').showModal()
    sample.command('NotifyAccountConflictDialogShown')
  }
}
// A reload would only interrupt the page: its binding waits for the core by itself.
addEventListener('orvodesk-core-ready', event => event.preventDefault())

if (element('binding') && sample.isInClient) {
  element('cancel').onclick = () => send('CancelCurrentDeviceBind')
  // With the state at `recoverable_timeout` the binding is still alive, so it is taken up again.
  // After a failure, a conflict or a cancellation a new one starts.
  element('retry').onclick = () =>
    send(isUnderWay() ? 'RetryCurrentDeviceReady' : 'StartCurrentDeviceBindV2')
  element('sign-out').onclick = async () => {
    await sample.command('ClearOrvoDeskAuthCookies')
    location.reload()
  }
  element('unbind').onclick = sample.oneAtATime(async () => {
    await fetch('/sample/unbind', { method: 'POST' })
    await send('StartCurrentDeviceBindV2')
  })
  // Awaited before the timer starts, because `isUnderWay` reads `task.state` and `task` is
  // undefined until the first answer.
  await send('StartCurrentDeviceBindV2')
  // The timer is never cleared. It merely stops asking once the state is final, and so a binding
  // restarted by a button is polled again.
  setInterval(() => isUnderWay() && send('GetCurrentDeviceBindProgress'), POLL_MS)
}

async function send(command) {
  // On the first call `operationId` is undefined and `JSON.stringify` drops it, so the client gets
  // `{}`. Later calls name the operation of the last answer.
  task = await sample.command(command, { operationId: task?.operationId })
  const { operationId, state, phase, progress, code = '' } = task
  Object.assign(element('binding').dataset, { operationId, state, phase })
  element('progress').value = progress
  // `running` has no text in `STATES`, so the phase speaks for it: `running` with `binding` shows
  // '正在绑定这台电脑…'.
  element('status').textContent = STATES[state] ?? PHASES[phase]
  element('code').textContent = code
  element('cancel').hidden = !isUnderWay()
  element('unbind').hidden = state !== 'account_conflict'
  element('retry').hidden = state === 'running' || state === 'ready'
  // `replace` keeps this page out of the history, so that going back doesn't land on a finished
  // binding.
  if (state === 'ready') location.replace(task.data.targetUrl)
}

function isUnderWay() {
  return task.state === 'running' || task.state === 'recoverable_timeout'
}
