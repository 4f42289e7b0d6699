/** Shows how the local core stands, and switches between child and service mode. */

const STATUSES = {
  stopped: '已停止',
  starting: '正在启动',
  transitioning: '正在启动或切换',
  running: '运行中',
  degraded: '受限',
  error: '出错',
}
const MODES = { none: '未运行', child: '随客户端运行', service: '常驻系统服务' }
const POLL_MS = 1000

sample.section('core', '本地核心', async ({ row, button }) => {
  const showStatus = row('status', '状态')
  const showMode = row('mode', '运行方式')
  const showProblem = row('problem', '问题')
  let timer

  // Draws one answer and decides whether to ask again. Polling goes on only while the core is in
  // transition, its port is blocked or it is recovering, and stops by itself once an answer shows
  // none of these.
  function show({ status, actualMode, healthOk, portBlocked, error }) {
    // A core that runs without being healthy is shown as recovering, not as running. A blocked
    // port takes precedence over both.
    const isRecovering = status === 'running' && !healthOk
    showStatus(portBlocked ? '等待端口释放' : isRecovering ? '正在恢复' : STATUSES[status])
    showMode(MODES[actualMode])
    showProblem(error ? String(error.code) : '无')
    // An answer to a button may come while a refresh is pending. Without this, each such answer
    // would start another chain of polling.
    clearTimeout(timer)
    if (status === 'transitioning' || portBlocked || isRecovering)
      timer = setTimeout(refresh, POLL_MS)
  }
  const ask = async (name, input) => show(await sample.command(name, input))
  const refresh = () => ask('GetOvcoreLifecycleStatus')

  button('refresh', '刷新', refresh)
  button('retry', '重试', () => ask('RetryOvcoreLifecycle'))
  button('service', '改为常驻服务', () => ask('SetOvcorePersistentService', { enabled: true }))
  button('child', '改为随客户端运行', () => ask('SetOvcorePersistentService', { enabled: false }))

  // A page that takes the notice itself is not reloaded.
  window.addEventListener('orvodesk-core-ready', event => {
    event.preventDefault()
    refresh()
  })
  await refresh()
})
