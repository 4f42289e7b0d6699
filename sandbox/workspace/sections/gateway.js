/**
 * Talks to the device through its gateway. The page only ever asks for the cloud: the client turns to the local core
 * when the cloud fails, or at once when it has learned that the device is this computer.
 */

const GATEWAY = `wss://${location.host}/api/vude/ws`
const PROTOCOLS = ['sample-gateway', 'ticket.sample-ticket']
const DESKTOP_DEVICE = 4

sample.section('gateway', '与设备对话', ({ row, button }) => {
  const showAnswer = row('answer', '回答')
  const showSource = row('source', '来自')

  async function send(url) {
    showAnswer('')
    showSource('')
    const { text, cloud, pid, signedIn } = await echo(url, '你好')
    showAnswer(text)
    showSource(cloud ? '云端网关' : `本地核心（进程 ${pid}，${signedIn ? '已登录' : '未登录'}）`)
  }

  button('send', '发送', () => send(GATEWAY))
  button('send-offline', '云端故障时发送', () => send(`${GATEWAY}?down`))
  button('switch', '切换到这台电脑', async () => {
    const { data } = await (await fetch('/orvo/api/vude/my')).json()
    location.assign(data.list.find(({ type }) => type === DESKTOP_DEVICE).url)
  })
})

async function echo(url, text) {
  const socket = new WebSocket(url, PROTOCOLS)
  const receive = () =>
    new Promise((resolve, reject) => {
      socket.onmessage = ({ data }) => resolve(JSON.parse(data))
      socket.onclose = ({ code }) => reject(new Error(`连接已断开（${code}）`))
    })

  async function ask(method, params) {
    socket.send(JSON.stringify({ type: 'req', id: method, method, params }))
    const { ok, payload, error } = await receive()
    if (!ok) throw new Error(`请求被拒绝（${error.code}）`)
    return payload
  }

  try {
    await receive() // the challenge
    await ask('connect', { minProtocol: 3, maxProtocol: 3 })
    return await ask('sample.echo', { text })
  } finally {
    socket.close()
  }
}
