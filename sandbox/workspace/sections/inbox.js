/** What other programs send to the client ends up here: shared cards, and files with their text. */

sample.section('inbox', '收到的内容', ({ row }) => {
  const [showCard, showQuery] = [row('card', '分享卡片'), row('query', '输入框')]
  const [showFiles, showCount] = [row('files', '附件'), row('count', '收到次数')]
  /** All that this document has received, in order. */
  sample.received = []

  function note(delivery) {
    showCount(sample.received.push(delivery))
  }

  async function describe(file) {
    const digest = await crypto.subtle.digest('SHA-256', await file.arrayBuffer())
    const { name, type, size, wechatForwardedContent: chat } = file
    const path = external.GetLocalFilePath(file)
    return { name, type, size, sha256: new Uint8Array(digest).toHex(), path, chat }
  }

  window.onDesktopShareOpen = card => {
    showCard(`${card.title}（${card.url}）`)
    note(card)
  }

  window.desktopFilesDropCapabilities = {
    protocolVersion: 2,
    directPayload: true,
    optionalFilesForDirectAction: true,
    skills: true,
    transmissionParams: true,
  }
  window.onDesktopFilesDrop = async (files, params) => {
    showQuery(params.query ?? '')
    showFiles(files.map(({ name, size }) => `${name}（${size} 字节）`).join('、'))
    note({ ...params, files: await Promise.all(files.map(describe)) })
  }
})
