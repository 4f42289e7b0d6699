/** Edits a file of this computer in a native view on the right of the page. Only this computer's own device may. */

if (window.orvoDesktopOfficePreview && window.orvoDesktopLocalPreview)
  sample.section('documents', '文档编辑', buildDocuments)

function buildDocuments({ element, row, button }) {
  const office = orvoDesktopOfficePreview
  const KINDS = {
    docx: 'docx',
    xlsx: 'xlsx',
    csv: 'xlsx',
    tsv: 'xlsx',
    pptx: 'pptx',
    pdf: 'pdf',
    md: 'markdown',
    markdown: 'markdown',
  }
  const STATES = { ready: '已打开', error: '打开失败' }
  const showState = row('state', '状态')
  const dark = matchMedia('(prefers-color-scheme: dark)')
  const theme = () => (dark.matches ? 'dark' : 'light')
  const field = Object.assign(document.createElement('input'), {
    id: 'documents-path',
    placeholder: '文件的完整路径',
    style: 'box-sizing: border-box; width: 100%; margin-top: 0.5rem; font: inherit',
  })
  const slot = Object.assign(document.createElement('div'), {
    id: 'documents-slot',
    hidden: true,
    style: 'position: fixed; inset: 0 0 0 50%; border-left: 1px solid #8884',
  })
  let tab

  sample.documents = { open, discard, viewId: () => tab?.viewId }
  element.querySelector('footer').before(field)
  document.body.append(slot)
  addEventListener('resize', place)
  dark.onchange = () => tab && office.setTheme({ viewId: tab.viewId, theme: theme() })
  office.subscribe(({ resourceId, state, error }) => {
    if (resourceId === tab?.resourceId) showState(`${STATES[state]} ${error?.code ?? ''}`.trim())
  })

  button('open', '打开', async () => (await close()) && open(field.value))
  button('save', '保存', async () => {
    if (tab && !(await office.save(tab.viewId)).succ) throw new Error('保存失败')
  })
  button('switch', '切换任务', async () => {
    if (!tab) return
    if ((await office.releaseForTaskSwitch(tab.viewId)).succ) return forget()
    place()
    throw new Error('保存失败，文档仍保持打开')
  })
  button('close', '关闭', close)

  async function open(localPath, options) {
    const file = await orvoDesktopLocalPreview.open({ localPath, requestDirectoryAccess: true })
    if (!file.succ) throw new Error(file.error.code)
    const { resourceId } = file
    const kind = KINDS[localPath.split('.').pop().toLowerCase()] ?? 'text'
    const look = { mode: 'edit', surface: 'right-panel', theme: theme(), ...options }
    tab = { resourceId }
    showState('正在打开')
    const { viewId, error } = await office.open({ resourceId, kind, ...look })
    if (error) {
      await forget()
      throw new Error(error.code)
    }
    tab.viewId = viewId
    place()
    return { viewId, resourceId }
  }

  /** Returns false when the user keeps the document open. One that has failed holds nothing to ask about. */
  async function close() {
    if (!tab) return true
    const { status } = await office.status(tab)
    if (status?.state === 'ready' && !(await office.requestClose(tab.viewId)).proceed) return false
    await office.close(tab.viewId)
    await forget()
    return true
  }

  async function discard() {
    if (tab?.viewId) await office.discard(tab.viewId)
    if (tab) await forget()
  }

  function forget() {
    const { resourceId } = tab
    tab = undefined
    place()
    showState('')
    return orvoDesktopLocalPreview.release(resourceId)
  }

  /** Only the top frame knows where a child frame lies in the window. */
  function place() {
    slot.hidden = !tab
    document.body.style.marginRight = tab ? '50%' : ''
    if (!tab?.viewId) return
    const { x, y, width, height } = slot.getBoundingClientRect()
    const layout = { viewId: tab.viewId, bounds: { x: x + 1, y, width: width - 1, height } }
    if (window === top) office.layout(layout)
    else parent.postMessage({ ...layout, action: 'orvo-office-preview-layout' }, '*')
  }
}
