/** What a page draws above its native views: dialogs, notifications, a tooltip, and the toolbar for a selection. */

/** The share link's code. */
const QR =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAIQAAACEAQMAAABrihHkAAAABlBMVEUAAAD///+l2Z/dAAAAAnRSTlP//8i138cAAAAJcEhZcwAACxIAAAsSAdLdfvwAAAD+SURBVEiJxZZrDsIwDINzA9//lr5BiZ1KTPyrC6Igln6TujycjFqfq/5MqgoL1V/YTAnWAuBHyMxJQRZ1o3BH7NwXCOUeL0lvinDe3rGfE6V7r0ctzokW+0Z7+NDGOSmlq0OlV058laJIBxsTSFHeYTzMSDNdKXP7nBGMqDpresoF4WRchRwlRAQqHUE76JMz0jLoTx+pzDMnlFUSFfbJGVHDudeImpGSEdgxlht4Ys8IJj4o97wgU7neqGcQE6sAUpPPjkm5dSdfhRUTj2sVQFInclLOGR0p1h1Z/vEsuSEWZgu9XyM50eSfF+OeJBlx5penbT1qcUyyfxe/Ii9AUc7x//mrTAAAAABJRU5ErkJggg=='

// This section calls only the Office bridge itself, but `documentView` needs the other one as well
// to open a file.
if (window.orvoDesktopOfficePreview && window.orvoDesktopLocalPreview)
  sample.section('overlays', '文档浮层与划词', buildOverlays)

/**
 * Buttons send a payload to the client, which draws it. What the user does there comes back
 * through the two subscriptions, which change the payload, close the dialog or answer the request.
 */
function buildOverlays({ row, button }) {
  const office = orvoDesktopOfficePreview
  const showEvent = row('event', '浮层事件')
  const showRequest = row('request', '划词请求')
  // Asked anew at each use, because the view changes with the document that is open.
  const viewId = () => sample.documents.viewId()
  const payloads = samplePayloads()
  // The same object as in `payloads`, changed in place. The share button therefore reopens the
  // dialog as it was left, such as with access switched off.
  const share = payloads.share
  const events = []
  // Reachable from outside through `sample`. `menu` and `status` are read at the time of use, so a
  // value set later takes effect.
  sample.overlays = { events, payloads, menu: sampleMenu() }

  // Functions, so that each value is worked out at the click: `toggle-access` turns the current
  // setting round, not the first one.
  const SHARE_CHANGES = {
    'toggle-access': () => ({ accessEnabled: !share.accessEnabled }),
    'open-qr': () => ({ viewMode: 'qr' }),
    back: () => ({ viewMode: 'link' }),
    'copy-link': () => ({ notice: '示例页面不会真的复制' }),
  }
  office.subscribeModal(event => {
    const { type, action } = event
    events.push(event)
    showEvent(Object.values(event).join(' '))
    // The notice is cleared first, then the change is applied. After `copy-link` it has a text; a
    // following `open-qr` sets `viewMode` to `qr` and empties it again.
    if (SHARE_CHANGES[action]) show(Object.assign(share, { notice: '' }, SHARE_CHANGES[action]()))
    else if (['confirm', 'cancel', 'close', 'later', 'open-item'].includes(action))
      office.setModal({ type, visible: false })
  })
  office.subscribeSelection(event => {
    events.push(event)
    // Every selection event is recorded, but only a submission carries a request that needs an
    // answer.
    if (event.type !== 'submit') return
    const { viewId, requestId, prompt, selection } = event.request
    showRequest(`${prompt}「${selection.text}」`)
    // The answer repeats the request's own `viewId` and `requestId`, and not the view that is open
    // by now. Without a `status` set from outside it is `sent`.
    office.completeSelection({ viewId, requestId, status: sample.overlays.status ?? 'sent' })
  })

  button('share', '分享', () => show(payloads.share))
  button('overwrite', '覆盖确认', () => show(payloads.overwrite))
  button('cloud', '云端确认', () => show(payloads.cloud))
  button('notify', '会话通知', () => show(payloads.notify))
  button('selection', '开启划词', () =>
    office.configureSelection({ viewId: viewId(), ...sample.overlays.menu }),
  )
  let hasTooltip = false
  button('tooltip', '工具提示', () => {
    // One button both shows and hides: the first click sends `visible: true`, the second false,
    // with the same text.
    hasTooltip = !hasTooltip
    const { x, y } = document.querySelector('#documents-slot').getBoundingClientRect()
    // The anchor is a 32 by 32 square near the top left of the slot: with the slot at 800, 60 it
    // lies at 920, 68.
    const anchorBounds = { x: x + 120, y: y + 8, width: 32, height: 32 }
    const tooltip = { viewId: viewId(), anchorBounds, content: '分享文档', visible: hasTooltip }
    // These bounds count from this frame's own corner, so a child frame leaves the call to its
    // parent.
    if (window === top) office.showTooltip(tooltip)
    else parent.postMessage({ ...tooltip, action: 'orvo-office-preview-tooltip' }, '*')
  })

  // An answer that isn't active means there is nothing to draw above. The exception makes the
  // button show that in the section.
  async function show(payload) {
    const { active } = await office.setModal({ ...payload, visible: true })
    if (!active) throw new Error('没有正在显示的文档或网页')
  }
}

/**
 * Builds fresh objects for each call, so later changes to the share payload touch only that set.
 */
function samplePayloads() {
  const buttons = { closeLabel: '关闭', cancelText: '取消' }
  // The count in the subtitle comes from the list: two sessions give '共 2 个会话'. Within `map`,
  // `title` is the session's and hides the card's.
  const card = (notificationType, title, actionLabel, sessions) => ({
    notificationType,
    title,
    subtitle: `共 ${sessions.length} 个会话`,
    actionLabel,
    laterLabel: '稍后',
    items: sessions.map(title => ({ title, agentName: '写作助手', timeLabel: '刚刚' })),
  })
  return {
    share: {
      type: 'share-link',
      accessEnabled: true,
      shareUrl: 'https://www.orvodesk.test/share/sample',
      qrDataUrl: QR,
      labels: {
        titleShare: '分享',
        titleQr: '二维码',
        close: '关闭',
        backToShare: '返回',
        accessTitle: '链接访问',
        accessOn: '获得链接的人可以查看',
        accessOff: '仅自己可见',
        permanentLinkLabel: '永久链接',
        linkGenerating: '正在生成链接',
        linkGenFailed: '链接生成失败',
        qr: '二维码',
        copyLink: '复制链接',
        copyQr: '复制二维码',
        qrGenerating: '正在生成二维码',
        qrImageAlt: '分享二维码',
      },
    },
    overwrite: {
      type: 'share-overwrite',
      title: '覆盖已分享的版本？',
      content: '原链接将显示新的内容。',
      confirmText: '覆盖',
      ...buttons,
    },
    cloud: {
      type: 'cloud-artifact-confirm',
      title: '使用云端版本？',
      content: '云端文件已更新。\n本地的修改将被丢弃。',
      confirmText: '使用云端版本',
      ...buttons,
    },
    notify: {
      type: 'session-notify',
      cards: [
        card('waitingSessions', '有会话等待确认', '去处理', ['整理周报', '翻译合同']),
        card('cronJobSessions', '定时任务已完成', '查看', ['每日简报']),
      ],
    },
  }
}

/**
 * All the listed file types share one array of actions, so a change to an action shows in every
 * type. A type missing from `types` gets no entry in `menus`.
 */
function sampleMenu() {
  const actions = [
    { label: 'AI 编辑', prompt: '按要求修改：{userInstruction}' },
    { label: '润色', prompt: '润色这段文字' },
    { label: '翻译', prompt: '翻译这段文字' },
  ]
  const types = ['txt', 'md', 'json', 'docx', 'pdf', 'pptx', 'xlsx', 'csv', 'tsv']
  return {
    menus: Object.fromEntries(types.map(type => [type, actions])),
    supportsImageSelection: true,
    labels: {
      toolbar: '划词工具栏',
      close: '关闭',
      placeholder: '想怎么修改？',
      cancel: '取消',
      stop: '停止',
      submit: '发送',
      loading: '处理中',
      pendingBackend: '等待处理',
      unavailable: '暂不可用',
      done: '已完成',
      failed: '失败',
      cancelled: '已取消',
      stale: '选区已变化',
      tooMuchText: '选中的文字太多',
      tooManyCells: '选中的单元格太多',
      unsupported: '暂不支持这种内容',
      busy: '上一次修改还没有完成',
    },
  }
}
