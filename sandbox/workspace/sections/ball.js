/**
 * The page tells the floating ball whose workspace this is, holds its switches and the shortcut of quick chat, and takes
 * what the ball hands over.
 */

sample.section('ball', '悬浮球', async ({ row, button }) => {
  // Not awaited here, so the section is built without waiting for the network. Each click on the
  // first button awaits this same promise, and so uses the user read when the page was built.
  const user = sample.readUser()
  const showState = row('state', '状态')
  const showShortcut = row('shortcut', '小窗快捷键')
  const showAction = row('action', '交给主窗口的动作')

  // The error code is thrown so that the button that called shows it in the section.
  async function run(command, input) {
    const { succ, state, error } = await sample.command(command, input)
    if (!succ) throw new Error(error.code)
    showState(state.ballEnabled ? '已开启' : '已关闭')
  }

  button('context', '使用当前账号', async () =>
    run('SetFloatingBallContext', sample.ballContextOf(await user)),
  )
  button('on', '开启', () => run('SetFloatingBallSettings', { enabled: true }))
  button('off', '关闭', () => run('SetFloatingBallSettings', { enabled: false }))

  orvoDesktopImport.onLaunchContextChanged(async ({ type, action, requestId }) => {
    await orvoDesktopImport.acknowledgeAction(requestId)
    showAction([type, action?.actionKey].join(' ').trim())
  })

  // A shortcut that could not be registered is still shown, with a mark: 'Alt+Space（不可用）'.
  const show = ({ shortcut, registered }) =>
    showShortcut(registered ? shortcut : `${shortcut}（不可用）`)
  const change = async shortcut => show(await sample.command('SetEntryShortcut', { shortcut }))
  button('combination', '改为 Control+Shift+K', () => change('Control+Shift+K'))
  button('usual', '改回 Alt+Space', () => change('Alt+Space'))
  // Comes last, so the buttons are there even when this command fails.
  show(await sample.command('GetEntryShortcut'))
})
