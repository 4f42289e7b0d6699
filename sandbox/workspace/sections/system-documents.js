/** Takes the documents that the system opens with the client, and those that the user chooses here. */

if (window.orvoDocumentOpen)
  sample.section('opened', '从系统打开的文档', ({ element, row, button }) => {
    const documents = window.orvoDocumentOpen
    const [showName, showErrors] = [row('name', '文档'), row('errors', '无法打开')]
    const panel = sample.documentPanel(documents.office, row('state', '状态'))
    const chooser = Object.assign(document.createElement('input'), { type: 'file', hidden: true })
    const showFailure = error => showErrors(error.message)
    // The tail of a chain that runs one `takeNews` at a time, so two notices cannot open documents
    // at once. The catch on each link lets the next run after a failure.
    let taking = Promise.resolve()
    /** What the page has taken and would report, for tests. */
    sample.opened = { deliveries: [], analytics: [] }

    element.append(chooser)
    button('choose', '选择文件', () => chooser.click())
    button('close', '关闭', panel.close)
    button('switch', '切换任务', panel.switchAway)

    chooser.onchange = async () => {
      const { file, error } = await documents.registerSelectedFile(chooser.files[0])
      // Emptied so that choosing the same file again still fires a change event.
      chooser.value = ''
      if (file) await show(file).catch(showFailure)
      else showErrors(error?.code ?? '')
    }
    documents.subscribe(() => {
      taking = taking.then(takeNews).catch(showFailure)
    })

    async function takeNews() {
      // The notice itself is not used; each run reads all that is waiting, and missing lists count
      // as empty.
      const { deliveries = [], analyticsEvents = [] } = await documents.state()
      sample.opened.analytics.push(...analyticsEvents.map(({ fields }) => fields))
      await documents.acknowledgeAnalytics(analyticsEvents.map(({ id }) => id))
      for (const delivery of deliveries) {
        const { deliveryId, files, errors } = delivery
        // Acknowledged on receipt, before anything opens. `confirmOpened` is sent only after
        // `show` has succeeded, so the two tell different things.
        await documents.acknowledge(deliveryId)
        sample.opened.deliveries.push(delivery)
        showErrors(errors.map(({ name, code }) => `${name}（${code}）`).join('、'))
        // A delivery can hold nothing but errors, which are already shown.
        if (!files.length) continue
        // Of several files only the first is opened and confirmed. If it fails, the error leaves
        // the loop and the remaining deliveries wait for the next notice.
        await show(files[0])
        await documents.confirmOpened([files[0].fileId])
      }
    }

    async function show({ fileId, kind, name }) {
      // A document in use is left as it is, so that opening it again from the system does not
      // interrupt the editing; only its name is shown.
      if (!(await panel.isUsed(fileId))) await panel.open(fileId, kind)
      showName(name)
    }
  })
