/** Lets the local core run one short task on the desktop, which the live preview then shows. */

sample.section('computer-use', '电脑操作', ({ row, button }) => {
  const showOutcome = row('outcome', '结果')

  button('run', '让智能体在示例窗口中输入', async () => {
    showOutcome('正在操作…')
    const { outcome } = await sample.askDevice('sample.desktopTask', {}, { isCloudDown: true })
    showOutcome(outcome === 'done' ? '已完成' : outcome)
  })
})
