/**
 * Talks to the device through its gateway. The page only ever asks for the cloud: the client turns to the local core
 * when the cloud fails, or at once when it has learned that the device is this computer.
 */

const DESKTOP_DEVICE = 4

sample.section('gateway', '与设备对话', ({ row, button }) => {
  const showAnswer = row('answer', '回答')
  const showSource = row('source', '来自')

  async function send(isCloudDown) {
    showAnswer('')
    showSource('')
    const { text, cloud, pid, signedIn } = await sample.askDevice(
      'sample.echo',
      { text: '你好' },
      { isCloudDown },
    )
    showAnswer(text)
    showSource(cloud ? '云端网关' : `本地核心（进程 ${pid}，${signedIn ? '已登录' : '未登录'}）`)
  }

  button('send', '发送', () => send(false))
  button('send-offline', '云端故障时发送', () => send(true))
  button('switch', '切换到这台电脑', async () => {
    const { data } = await (await fetch('/orvo/api/vude/my')).json()
    location.assign(data.list.find(({ type }) => type === DESKTOP_DEVICE).url)
  })
})
