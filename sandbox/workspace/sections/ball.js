/** The page tells the floating ball whose workspace this is, holds its switches, and takes what it hands over. */

sample.section('ball', '悬浮球', ({ row, button }) => {
  const showState = row('state', '状态')
  const showAction = row('action', '交给主窗口的动作')

  async function run(command, input) {
    const { succ, state, error } = await sample.command(command, input)
    if (!succ) throw new Error(error.code)
    showState(state.ballEnabled ? '已开启' : '已关闭')
  }

  button('context', '使用当前账号', () => run('SetFloatingBallContext', sample.ballContext))
  button('on', '开启', () => run('SetFloatingBallSettings', { enabled: true }))
  button('off', '关闭', () => run('SetFloatingBallSettings', { enabled: false }))

  orvoDesktopImport.onLaunchContextChanged(async ({ type, action, requestId }) => {
    await orvoDesktopImport.acknowledgeAction(requestId)
    showAction([type, action?.actionKey].join(' ').trim())
  })
})
