/** Opens a film in its editor: beside the page, over the page, or both. Only this computer's own device may. */

if (window.orvoDesktopOfficePreview && window.orvoDesktopLocalPreview)
  sample.section('film', '视频编辑', buildFilm)

/**
 * Each place goes through the same cycle on its own: `open` gets the file, puts a frame in the
 * page, then asks for a native view that `layOut` fits to the frame's slot. `close` undoes this in
 * reverse and also cleans up after an open that failed.
 */
function buildFilm({ element, row, button }) {
  const office = orvoDesktopOfficePreview
  /** The sample film, where an agent would have made it. */
  const SAMPLE = '/workspace/agents/sample/.od/projects/film/video-project/流光视频编辑器.workbench'
  const PLACES = {
    panel: { surface: 'right-panel', label: '侧栏', inset: '0 0 0 35%' },
    modal: { surface: 'preview-modal', label: '弹窗', inset: '3rem' },
  }
  const STATES = { ready: '已打开', error: '打开失败' }
  // Keyed by place. An entry exists from the moment its frame is in the page until `close` takes
  // it out, and it has a `viewId` only once the editor has answered.
  const views = {}
  const showState = {}
  const field = Object.assign(document.createElement('input'), {
    id: 'film-path',
    value: SAMPLE,
    style: 'box-sizing: border-box; width: 100%; margin-top: 0.5rem; font: inherit',
  })

  sample.film = { open, close }
  element.querySelector('footer').before(field)
  addEventListener('resize', () => Object.values(views).forEach(layOut))
  addEventListener('keydown', ({ key }) => key === 'Escape' && close('modal'))
  for (const [place, { label }] of Object.entries(PLACES)) {
    showState[place] = row(place, label)
    office.subscribe(({ viewId, state, error }) => {
      // While a film is still opening its entry has no `viewId`. Without the first test, an event
      // that has none either would match a place that shows nothing.
      if (viewId && viewId === views[place]?.viewId)
        showState[place](`${STATES[state]} ${error?.code ?? ''}`.trim())
    })
    button(`open-${place}`, `在${label}打开`, () => open(place, field.value))
    button(`close-${place}`, `关闭${label}`, () => close(place))
  }

  /** A film belongs to the task that the page's address names. */
  async function open(place, localPath = SAMPLE, options = {}) {
    // The address gets a `sid` only when it has none, and `replaceState` changes it without
    // loading the page again.
    if (!new URLSearchParams(location.search).has('sid')) {
      const sid = sample.taskOf(await sample.readUser(), 'sample-task')
      history.replaceState(null, '', `?sid=${sid}`)
    }
    // A place holds one film at a time; a film in the other place stays open.
    await close(place)
    // The same id goes with the request for the file and the request for its view.
    const requestId = `video-open-${crypto.randomUUID()}`
    const request = { localPath, requestId, requestDirectoryAccess: true }
    const file = await orvoDesktopLocalPreview.open(request)
    if (!file.succ) throw new Error(file.error.diagnostic?.message ?? file.error.code)
    const { resourceId } = file
    const { surface, inset } = PLACES[place]
    const frame = Object.assign(document.createElement('div'), {
      className: 'film-frame',
      style: `inset: ${inset}`,
    })
    const onclick = () => close(place)
    const button = Object.assign(document.createElement('button'), { textContent: '关闭', onclick })
    const slot = Object.assign(document.createElement('div'), { textContent: '正在打开……' })
    frame.append(button, slot)
    document.body.append(frame)
    // Registered before the editor is asked, so that `close` can find the frame and the file if
    // the editor refuses.
    views[place] = { resourceId, frame, slot }
    // `options` comes last and is spread at the end of the request too, so a caller can replace
    // any field, for example `mode` or `theme`.
    const look = { mode: 'edit', surface, theme: theme(), ...options }
    const answer = await office.open({ requestId, resourceId, kind: 'text', ...look })
    if (!answer.succ) {
      await close(place)
      throw new Error(answer.error.diagnostic?.message ?? answer.error.code)
    }
    views[place].viewId = answer.viewId
    layOut(views[place])
    return { viewId: answer.viewId, resourceId }
  }

  async function close(place) {
    const view = views[place]
    if (!view) return
    // Taken out before the first await, so a second `close` during the wait finds nothing and does
    // not release the file twice.
    delete views[place]
    showState[place]('')
    view.frame.remove()
    // The view goes before the file it shows. After a refused open there is no view, and only the
    // file is released.
    if (view.viewId) await office.close(view.viewId)
    await orvoDesktopLocalPreview.release(view.resourceId)
  }

  function theme() {
    return matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light'
  }

  /** Only the top frame knows where a child frame lies in the window. */
  function layOut({ viewId, slot }) {
    // A resize can come while the editor is still opening; `open` lays the view out itself once it
    // has the id.
    if (!viewId) return
    const { x, y, width, height } = slot.getBoundingClientRect()
    // The view stays one pixel inside the slot on each side: a slot at 100, 50 of 800 by 600 gives
    // 101, 51 and 798 by 598.
    const layout = { viewId, bounds: { x: x + 1, y: y + 1, width: width - 2, height: height - 2 } }
    if (window === top) office.layout(layout)
    else parent.postMessage({ ...layout, action: 'orvo-office-preview-layout' }, '*')
  }
}
