/** The page installs and sizes the desktop pet, and reports made-up tasks for it to show. */

const TASKS = {
  running: ['进行中', '整理本周的会议纪要', '正在阅读 3 份文档'],
  needs_input: ['等待回复', '预订下周的差旅', '请确认出发日期'],
  success: ['已完成', '生成销售月报', '报告已保存到桌面'],
  failed: ['失败', '同步客户名单', '无法连接到服务器'],
}

sample.section('pets', '桌面宠物', ({ row, button }) => {
  const showPet = row('state', '宠物')
  // The latest report for each state, so at most one task per entry of `TASKS`.
  const tasks = new Map()
  let eventSeq = 0

  async function invoke(method, value) {
    const reply = await orvoDesktopPets.invoke(method, value)
    // A refusal can come as `ok: false` or `succ: false`, with the code on the reply or inside its
    // `error`. A reply with neither flag counts as success.
    if (reply.ok === false || reply.succ === false) throw new Error(reply.code ?? reply.error.code)
    return reply
  }

  async function installPreset() {
    const { data } = await (await fetch('/api/pets/presets')).json()
    // Only the first preset is installed; an empty list makes this line throw.
    const [{ id, asset_checksum, asset_package_url }] = data.preset_pets
    const bytes = new Uint8Array(await (await fetch(asset_package_url)).arrayBuffer())
    await invoke('InstallPresetDesktopPet', { bytes, petId: id, assetChecksum: asset_checksum })
  }

  async function resize(steps) {
    const { sizePx, sizeStepPx, revision } = await invoke('GetDesktopPetState')
    // The steps are in the client's own unit: with a size of 100 and a step of 10, `resize(2)`
    // asks for 120 and `resize(-2)` for 80. The revision read together with the size goes back as
    // the expected one, which ties the change to the state it was worked out from.
    const size = { sizePx: sizePx + steps * sizeStepPx, expectedRevision: revision }
    await invoke('SetDesktopPetSize', size)
  }

  function report(state) {
    const [, title, message] = TASKS[state]
    const taskId = `task-${state}`
    const target = { sessionId: taskId, sessionKey: `key-${state}` }
    // Reporting a state again keeps its task id and replaces its entry, but gives it a new turn.
    // If `running` and then `success` are the first two reports, they get turn-1 and turn-2.
    tasks.set(state, { taskId, turnId: `turn-${++eventSeq}`, state, title, message, target })
    // The task just reported fills the top level, and `tasks` lists it again among all those
    // reported so far.
    const status = { ...tasks.get(state), tasks: [...tasks.values()] }
    // `eventSeq` was raised for the turn id above, so both carry the same number and it grows with
    // each report.
    return invoke('status', { ...status, eventSeq, viewGeneration: 0 })
  }

  button('preset', '安装预设宠物', installPreset)
  button('import', '从文件导入', () => invoke('import', {}))
  button('larger', '放大', () => resize(2))
  button('smaller', '缩小', () => resize(-2))
  button('hide', '收起', () => invoke('SetDesktopPetVisible', { visible: false }))
  button('show', '唤醒', () => invoke('SetDesktopPetVisible', { visible: true }))
  button('restore', '恢复悬浮球', () => invoke('restoreBall', {}))
  for (const [state, [label]] of Object.entries(TASKS))
    button(state, `任务：${label}`, () => report(state))

  // Sizes and visibility are shown from what the client announces, so the buttons need not update
  // this row.
  orvoDesktopPets.subscribeSettings(({ selectedPet, sizePx, visible }) =>
    showPet(selectedPet ? `${selectedPet.id} ${sizePx} ${visible ? '显示中' : '已收起'}` : '无'),
  )
})
