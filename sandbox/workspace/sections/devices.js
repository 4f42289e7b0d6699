// Controls a bot and searches for boxes through two client commands. Both helpers throw when the
// answer has no success, and the button shows the message. Found boxes don't come with the answer
// to the search but through a global callback.
sample.section('devices', '机器人与局域网盒子', ({ row, button }) => {
  const showBot = row('bot', '机器人')
  const showBoxes = row('boxes', '找到的盒子')
  const boxes = new Set()

  async function controlBot(request) {
    const { succ, reason, pid } = await sample.command('ovbotControl', request)
    if (!succ) throw new Error(reason)
    showBot(pid ? `运行中（进程 ${pid}）` : '已停止')
  }

  async function askRelay(request) {
    const { succ, error } = await sample.command('TarnPylon', request)
    if (!succ) throw new Error(error)
  }

  // Has to be global under this very name, which the search passes as `callback`. The set lists a
  // name once however often it is reported.
  window.onBoxFound = text => {
    boxes.add(JSON.parse(text).name)
    showBoxes([...boxes].join('、'))
  }

  button('start-bot', '启动机器人', () => controlBot({ cmd: 'start', data: 'sample-mid:10001' }))
  button('stop-bot', '停止机器人', () => controlBot({ cmd: 'stop' }))
  button('discover', '查找盒子', () =>
    askRelay({ function_name: 'start_discovery', callback: 'onBoxFound' }),
  )
  button('stop-discovery', '停止查找', () => askRelay({ function_name: 'stop_discovery' }))
})
