/** Edits a file of this computer in a native view on the right of the page. Only this computer's own device may. */

if (window.orvoDesktopOfficePreview && window.orvoDesktopLocalPreview)
  sample.section('documents', '文档编辑', ({ element, row, button }) => {
    const field = Object.assign(document.createElement('input'), {
      id: 'documents-path',
      placeholder: '文件的完整路径',
      style: 'box-sizing: border-box; width: 100%; margin-top: 0.5rem; font: inherit',
    })
    const slot = Object.assign(document.createElement('div'), { id: 'documents-slot' })
    const view = sample.documentView(slot, row('state', '状态'))

    sample.documents = view
    element.querySelector('footer').before(field)
    document.body.append(slot)
    button('open', '打开', async () => (await view.close()) && view.open(field.value))
    button('save', '保存', view.save)
    button('switch', '切换任务', view.switchTask)
    button('close', '关闭', view.close)
  })
