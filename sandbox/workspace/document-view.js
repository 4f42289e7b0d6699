/** One file of this computer in its editor, which the client lays over `slot`. Only this computer's own device may. */

sample.documentView = (slot, showState) => {
  const office = window.orvoDesktopOfficePreview
  const previews = window.orvoDesktopLocalPreview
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
  const root = document.documentElement
  const dark = matchMedia('(prefers-color-scheme: dark)')
  const theme = () => root.dataset.theme ?? (dark.matches ? 'dark' : 'light')
  const follow = () => tab?.viewId && office.setTheme({ viewId: tab.viewId, theme: theme() })
  let tab

  slot.hidden = true
  dark.addEventListener('change', follow)
  new MutationObserver(follow).observe(root, { attributeFilter: ['data-theme'] })
  new ResizeObserver(place).observe(slot)
  addEventListener('resize', place)
  office?.subscribe(({ resourceId, state, error }) => {
    if (resourceId !== tab?.resourceId) return
    showState(`${STATES[state]} ${error?.code ?? ''}`.trim())
    // The client has taken its editor away from here.
    if (error?.code === 'RENDERER_GONE') slot.textContent = '编辑器意外停止，请重新打开文件。'
  })
  return { open, save, close, switchTask, discard, viewId: () => tab?.viewId }

  async function open(localPath, options) {
    const file = await previews.open({ localPath, requestDirectoryAccess: true })
    if (!file.succ) throw new Error(file.error.code)
    const { resourceId } = file
    const kind = KINDS[localPath.split('.').pop().toLowerCase()] ?? 'text'
    const look = { mode: 'edit', surface: 'right-panel', theme: theme(), ...options }
    tab = { resourceId }
    slot.textContent = ''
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

  async function save() {
    if (tab && !(await office.save(tab.viewId)).succ) throw new Error('保存失败')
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

  /** The document is saved without a question. Only when that fails, the user is asked, who may save a copy. */
  async function switchTask() {
    if (!tab) return
    if ((await office.releaseForTaskSwitch(tab.viewId)).succ) return forget()
    place()
    if (!(await close())) throw new Error('保存失败，文档仍保持打开')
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
    return previews.release(resourceId)
  }

  /** Only the top frame knows where a child frame lies in the window. */
  function place() {
    slot.hidden = !tab
    if (!tab?.viewId) return
    const { x, y, width, height } = slot.getBoundingClientRect()
    const layout = { viewId: tab.viewId, bounds: { x: x + 1, y, width: width - 1, height } }
    if (window === top) office.layout(layout)
    else parent.postMessage({ ...layout, action: 'orvo-office-preview-layout' }, '*')
  }
}
