/** Shows a file of this computer by its path, and follows its changes. Only this computer's own device may. */

if (window.orvoDesktopLocalPreview)
  sample.section('preview', '文件预览', ({ element, row, button }) => {
    const previews = window.orvoDesktopLocalPreview
    const showState = row('state', '状态')
    const field = Object.assign(document.createElement('input'), {
      id: 'preview-path',
      placeholder: '文件的完整路径',
      style: 'box-sizing: border-box; width: 100%; margin-top: 0.5rem; font: inherit',
    })
    /** Chromium would download the others. Its headless shell has no viewer for PDF. */
    const SHOWN_IN_FRAME = /^text\/(?!csv|tab-)|^application\/[\w+]*(json|xml)/
    // Plain text, HTML and `application/ld+json` pass; CSV and tab-separated text do not. The
    // pattern allows no dot before "json" or "xml", which keeps out office types such as those
    // starting with `application/vnd.openxmlformats`.
    const isShownInFrame = type =>
      SHOWN_IN_FRAME.test(type) || (type === 'application/pdf' && navigator.pdfViewerEnabled)
    const STATES = { changed: '已更新', recreated: '已恢复', deleted: '已删除', revoked: '已失效' }
    // The client's answer for the current file. It can be set while `view` is not in the page, as
    // when the type cannot be shown or the file was deleted.
    let opened
    let view

    element.querySelector('footer').before(field)
    button('open', '预览', async () => {
      // The earlier file is released before the next is asked for, so at most one is held in
      // `opened`.
      await close()
      const answer = await previews.open({ localPath: field.value, requestDirectoryAccess: true })
      if (answer.error?.code === 'LOCAL_FILE_UNAVAILABLE')
        throw new Error('没有这个文件，或者还没有在“本地文件”中选择它。')
      if (!answer.succ) throw new Error(answer.error.code)
      opened = answer
      showState(`${answer.size} 字节`)
      show(answer.revision)
    })
    button('close', '关闭', close)

    previews.subscribe(({ resourceId, revision, eventType }) => {
      // Drops events for other files, and after `close` those for the old one, since `opened` is
      // then undefined.
      if (resourceId !== opened?.resourceId) return
      showState(STATES[eventType])
      // When the file is deleted or revoked only the element goes. `opened` stays, so a later
      // `recreated` event can show the file again.
      if (eventType === 'changed' || eventType === 'recreated') show(revision)
      else view?.remove()
    })

    function show(revision) {
      const address = new URL(opened.previewUrl)
      // A new revision makes a new address, so the element loads the file again instead of reusing
      // what the browser has for the old one.
      address.searchParams.set('revision', revision)
      // "image/png" gives `img`; "text/plain" finds no entry and falls to the frame or the message
      // below.
      const tag = { image: 'img', video: 'video', audio: 'audio' }[opened.mimeType.split('/')[0]]
      // Removed before the type is tested, so the old content does not stay beside the message.
      view?.remove()
      if (!tag && !isShownInFrame(opened.mimeType))
        return showState('这里不能显示这种文件。文档和表格可以在“文档编辑”中打开。')
      view = Object.assign(document.createElement(tag ?? 'iframe'), {
        id: 'preview-view',
        src: address,
        controls: true,
        style: 'width: 100%; height: 12rem; margin-top: 0.75rem; object-fit: contain',
      })
      element.append(view)
    }

    async function close() {
      // `opened` is cleared before the wait, so events that arrive during the release change
      // nothing.
      const closing = opened
      opened = undefined
      view?.remove()
      showState('')
      if (closing) await previews.release(closing.resourceId)
    }
  })
