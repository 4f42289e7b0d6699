/** The page tells the floating ball whose workspace this is, holds its switches, and takes what it hands over. */

const action = (actionKey, experienceMode, windowMode = 'small') => ({
  actionKey,
  experienceMode,
  windowMode,
  autoSend: false,
  query: '',
  model: '',
  mode: 'standard',
  effortLevel: 'low',
})

const CONTEXT = {
  userId: '10001',
  cloudAvailable: true,
  defaultEnabled: true,
  defaultScreenshotPrompt: true,
  importActions: [
    action('invoke_client_small', 'quick_answer'),
    action('invoke_client_big', 'work', 'large'),
    action('extract_text_from_image', 'quick_answer'),
    action('translate_image_content', 'quick_answer'),
    action('image_zento_work_query', 'work'),
  ],
}

sample.section('ball', '悬浮球', ({ row, button }) => {
  const showState = row('state', '状态')
  const showAction = row('action', '交给主窗口的动作')

  async function run(command, input) {
    const { succ, state, error } = await sample.command(command, input)
    if (!succ) throw new Error(error.code)
    showState(state.ballEnabled ? '已开启' : '已关闭')
  }

  button('context', '使用当前账号', () => run('SetFloatingBallContext', CONTEXT))
  button('on', '开启', () => run('SetFloatingBallSettings', { enabled: true }))
  button('off', '关闭', () => run('SetFloatingBallSettings', { enabled: false }))

  orvoDesktopImport.onLaunchContextChanged(async ({ type, action, requestId }) => {
    await orvoDesktopImport.acknowledgeAction(requestId)
    showAction([type, action?.actionKey].join(' ').trim())
  })
})
