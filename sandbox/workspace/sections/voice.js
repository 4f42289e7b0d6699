/** The voice shortcut, and the microphone that a page borrows for a recording of its own. */

sample.section('voice', '桌面语音', async ({ row, button }) => {
  const showShortcut = row('shortcut', '按住说话')
  const showLease = row('lease', '麦克风')
  // A shortcut that could not be registered is still shown, marked as unavailable.
  const show = ({ shortcut, registered }) =>
    showShortcut(registered ? shortcut : `${shortcut}（不可用）`)
  const change = async shortcut => show(await sample.command('SetVoiceShortcut', { shortcut }))
  // Without the host object both names are undefined: the usual key is then AltLeft and no capture
  // button appears.
  const { platform, subscribeVoiceShortcutCapture } = window.orvoFloatingBallHost ?? {}
  const usual = platform === 'darwin' ? 'Fn' : 'AltLeft'
  let leaseId

  button('read', '查看快捷键', async () => show(await sample.command('GetVoiceShortcut')))
  button('combination', '改为 Control+Shift+V', () => change('Control+Shift+V'))
  button('usual', `改回 ${usual}`, () => change(usual))
  button('acquire', '占用麦克风', async () => {
    const answer = await orvoVoiceCapture.acquire()
    // A refusal without an id keeps the earlier lease, so the release button can still give that
    // one back.
    leaseId = answer.leaseId ?? leaseId
    showLease(answer.ok ? '已占用' : '被拒绝')
  })
  button('release', '归还麦克风', async () => {
    await orvoVoiceCapture.release(leaseId)
    showLease('已归还')
  })

  if (!subscribeVoiceShortcutCapture) return
  // The captured key comes through this subscription, not in the answer to the capture command,
  // and takes effect only when `change` sends it back.
  subscribeVoiceShortcutCapture(({ shortcut }) => change(shortcut))
  button('capture', '录入单键', async () => {
    const capture = { token: 'sample', captureFn: true, captureModifiers: true }
    // `succ` says only that the capture has begun.
    const { succ } = await sample.command('BeginVoiceShortcutCapture', capture)
    if (succ) showShortcut('请按一下 Fn 或一个修饰键')
  })
})
