/** Opens addresses outside this window, and fetches today's log as a feedback form would. */

sample.section('opening', '帮助与反馈', ({ row, button }) => {
  const showLog = row('log', '今日日志')
  button('browser', '在浏览器中打开', () => sample.command('open_orvo_url', location.href))
  button('window', '在新窗口中打开', () => sample.command('openUrlByNewWindow', location.href))
  button('collect', '收集日志', async () => {
    const { succ, fileName, size, error } = await sample.command('CollectFeedbackLogs')
    showLog(succ ? `${fileName}，${size} 字节` : error.code)
  })
})
