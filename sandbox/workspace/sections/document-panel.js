/** Shows one editor at a time over the right half of the page, for documents from the system and for cloud files. */

const TITLE_BAR_HEIGHT = 48

sample.documentPanel = (views, showState) => {
  const STATES = { loading: '正在打开', ready: '已打开', error: '无法打开' }
  const bounds = () => ({
    x: innerWidth / 2,
    y: TITLE_BAR_HEIGHT,
    width: innerWidth / 2,
    height: innerHeight - TITLE_BAR_HEIGHT,
  })
  const panel = {
    viewId: undefined,
    resourceId: undefined,

    /** Whether the user types in this document, or did so before he turned to another program. */
    async isUsed(resourceId) {
      const { viewId } = panel
      if (document.hasFocus() || !viewId || resourceId !== panel.resourceId) return false
      return (await views.status({ viewId })).status?.state === 'ready'
    },

    /** With `sample.showsMarkdownSource` markdown opens in the plain-text editor. */
    async open(resourceId, kind) {
      if (!(await panel.switchAway())) await panel.close()
      if (panel.viewId) throw new Error('当前文档未能保存')
      showState(STATES.loading)
      const answer = await views.open({
        resourceId,
        kind: kind === 'markdown' && sample.showsMarkdownSource ? 'text' : kind,
        mode: 'edit',
        surface: 'right-panel',
        theme: matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light',
        bounds: bounds(),
      })
      if (!answer.succ) {
        showState(STATES.error)
        throw new Error(answer.error.code)
      }
      Object.assign(panel, { viewId: answer.viewId, resourceId })
      document.body.classList.add('beside-panel')
    },

    /** The editor saves, or asks the user. */
    async close() {
      const { viewId } = panel
      if (!viewId) return
      const { status } = await views.status({ viewId })
      if (status?.state === 'ready' && !(await views.requestClose(viewId)).proceed) return
      await views.close(viewId)
      panel.forget()
    },

    async switchAway() {
      const { viewId } = panel
      const isOpen = viewId && (await views.status({ viewId })).succ
      if (isOpen && !(await views.releaseForTaskSwitch(viewId)).succ) {
        await views.layout({ viewId, bounds: bounds(), visible: true })
        return false
      }
      panel.forget()
      return true
    },

    forget() {
      panel.viewId = undefined
      document.body.classList.remove('beside-panel')
      showState('')
    },
  }

  views.subscribe(({ viewId, state }) => {
    if (viewId === panel.viewId && STATES[state]) showState(STATES[state])
  })
  addEventListener('resize', () => {
    if (panel.viewId) views.layout({ viewId: panel.viewId, bounds: bounds(), visible: true })
  })
  return panel
}
