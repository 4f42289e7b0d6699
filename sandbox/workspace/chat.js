/**
 * The workspace as its users see it: tasks on the left, the chosen task's chat, and its files beside that. The elements
 * and properties are those that the client finds in the real page.
 */

const PROJECTS = '/workspace/agents/sample/.od/projects'
const FILM = '流光视频编辑器.workbench'
const REPORT = '季度报告.docx'
const filesIn = (folder, ...names) => names.map(name => ({ name, path: `${folder}/${name}` }))
const TASKS = [
  {
    sid: 'sample-task',
    title: '海边的早晨',
    files: filesIn(`${PROJECTS}/film/video-project`, FILM),
  },
  {
    sid: 'sample-documents',
    title: '季度资料',
    files: filesIn(
      `${PROJECTS}/documents`,
      REPORT,
      '收入明细.xlsx',
      '产品介绍.pptx',
      '会议记录.md',
    ),
  },
  { sid: 'quick-chat', title: '小窗对话', files: [] },
]
const SESSION = 'sample-session'
const RETRY_MS = 1000

/** What a new user can do here, each with one click. */
const SUGGESTIONS = [
  { title: '修改影片', detail: '双击画面里的文字，就能改', file: FILM },
  { title: '打开文档', detail: 'Word、Excel、PowerPoint 和 Markdown', file: REPORT },
  {
    title: '请 Agent 来改',
    detail: '它会改影片里的一行字，你看着它改',
    file: FILM,
    message: '把“泡一壶热茶”改成“煮一杯咖啡”',
  },
]

/** Lasts as long as this page; what was said in it stays. */
function addTask() {
  const isNew = ({ sid }) => sid.startsWith('new-')
  const task = {
    sid: `new-${crypto.randomUUID()}`,
    title: `新任务 ${TASKS.filter(isNew).length + 1}`,
    files: [],
  }
  TASKS.push(task)
  return task
}

function make(tag, properties = {}, ...children) {
  const { data, ...rest } = properties
  const element = Object.assign(document.createElement(tag), rest)
  for (const [name, value] of Object.entries(data ?? {})) element.setAttribute(name, value)
  element.append(...children)
  return element
}

const query = () => new URLSearchParams(location.search)
const currentTask = () => TASKS.find(({ sid }) => sid === query().get('sid')) ?? TASKS[0]
const taskOf = name => TASKS.find(({ files }) => files.some(file => file.name === name))
/** Not part of this document, which the client stores for every user. */
const user = await sample.readUser()
for (const task of TASKS) if (task.files.length) task.sid = sample.taskOf(user, task.sid)
const DRAFTS = `drafts-${user.uid}`
const QUICK_CHAT_DRAFT = `quick-chat-draft-${user.uid}`
const draftKey = () => `${query().get('session')}::${query().get('sid')}`
const addressOf = ({ sid }) => `/chat?sid=${sid}&session=${SESSION}`
const joinDrafts = (...drafts) => ({
  message: drafts
    .map(({ message }) => message)
    .filter(Boolean)
    .join('\n'),
  attachments: drafts.flatMap(({ attachments }) => attachments),
})
const fileAddress = name => `${location.origin}/sample/files/${name}?file_name=${name}`

class App extends HTMLElement {
  /** What is typed into the composers and not sent yet. */
  chatDraftBySessionKey = new Map(JSON.parse(localStorage.getItem(DRAFTS) ?? '[]'))
  /** Of the shown messages; undefined until the task's are there. */
  count

  /** Opens a suggestion's file, and sends its message if it has one. */
  begin = sample.oneAtATime(async ({ file, message }) => {
    await this.open(file)
    if (message) await this.handleSendChat(undefined, { capturedMessage: message })
  })

  connectedCallback() {
    this.tasks = make('nav', { ariaLabel: '任务' })
    this.log = make('div', { className: 'messages' })
    this.composer = make('textarea', {
      id: 'chat-compose-textarea',
      placeholder: '和 Agent 说点什么',
    })
    this.attachments = make('div', { className: 'chat-user-query-attachments-shell' })
    const form = make('form', {}, this.attachments, this.composer, make('button', {}, '发送'))
    this.files = make('div', { className: 'files' })
    this.menu = make('menu')
    this.notice = make('p', { role: 'status' })
    const slot = make('div', { className: 'task-files__document' })
    this.document = sample.documentView(slot, text => this.notice.replaceChildren(text))
    this.files.append(this.menu, this.notice, slot)
    const chat = make('div', { className: 'chat' }, this.log, form)
    // A document that opens beside the chat makes it narrower, and the messages longer.
    let isAtEnd = true
    this.log.onscroll = () => {
      const { scrollHeight, scrollTop, clientHeight } = this.log
      isAtEnd = scrollHeight - scrollTop - clientHeight < 10
    }
    const stayAtEnd = () => isAtEnd && this.log.scrollTo(0, this.log.scrollHeight)
    new ResizeObserver(stayAtEnd).observe(this.log)
    this.append(this.tasks, this.files, chat)

    this.ondragover = event => event.preventDefault() // or no file could be dropped
    this.ondrop = event => this.takeFiles(event, event.dataTransfer)
    this.composer.onpaste = event => {
      const { types } = event.clipboardData
      // Excel adds a picture of the copied cells.
      const isText = types.includes('text/plain') && types.includes('text/html')
      if (!isText) this.takeFiles(event, event.clipboardData)
    }
    this.composer.oninput = () => this.change({ message: this.composer.value })
    sample.sendOnEnter(this.composer, () => form.requestSubmit())
    form.onsubmit = event => {
      event.preventDefault()
      this.handleSendChat(event, {})
    }
    window.addEventListener('popstate', () => this.show())
    this.show(query().has('new') ? addTask() : currentTask())
    this.takeQuickChatDraft()
    sample.onTaskOpened(sid => this.continue(sid))
    this.follow()
  }

  get draft() {
    return this.draftOf(draftKey())
  }

  draftOf(key) {
    return this.chatDraftBySessionKey.get(key) ?? { message: '', attachments: [] }
  }

  change(part, key = draftKey()) {
    const draft = { ...this.draftOf(key), ...part }
    this.chatDraftBySessionKey = new Map(this.chatDraftBySessionKey).set(key, draft)
    this.requestUpdate()
  }

  requestUpdate() {
    const { message, attachments } = this.draft
    if (this.composer.value !== message) this.composer.value = message
    const card = attachment => {
      const others = () => this.draft.attachments.filter(one => one !== attachment)
      const onclick = () => this.change({ attachments: others() })
      const properties = { type: 'button', title: '移除', onclick }
      return make('button', properties, `${attachment.file.name} ×`)
    }
    this.attachments.replaceChildren(...attachments.map(card))
    this.keepDrafts()
  }

  /**
   * They outlast a look at another page; a file does so once it has been uploaded. A film's notes stay in its editor
   * until they have been sent, and would be in its way here when it tries again.
   */
  keepDrafts() {
    const drafts = [...this.chatDraftBySessionKey].filter(
      ([, { attachments }]) => !attachments.some(({ source }) => source === 'video-workspace'),
    )
    const kept = drafts.map(([key, { message, attachments }]) => {
      const uploaded = attachments.filter(({ uploadResult }) => uploadResult)
      const describe = ({ id, file: { name, type }, uploadResult }) => ({
        id,
        file: { name, type },
        uploadResult,
      })
      return [key, { message, attachments: uploaded.map(describe) }]
    })
    try {
      localStorage.setItem(DRAFTS, JSON.stringify(kept))
    } catch {
      // Too long to be stored, it lasts as long as this page.
    }
  }

  show(task = currentTask()) {
    if (!query().has('session')) history.replaceState(null, '', addressOf(task))
    else if (query().get('sid') !== task.sid) history.pushState(null, '', addressOf(task))
    const link = one => {
      const properties = { href: addressOf(one), textContent: one.title }
      if (one === task) properties.ariaCurrent = 'page'
      const onclick = event => {
        event.preventDefault()
        this.show(one)
      }
      return make('a', { ...properties, onclick })
    }
    this.tasks.replaceChildren(
      ...TASKS.map(link),
      make('b', {}, user.nickname ?? ''),
      make('button', { textContent: '切换深浅', onclick: switchTheme }),
      make('a', { href: '/board', textContent: '功能面板' }),
      make('button', { textContent: '退出登录', onclick: signOut }),
    )
    this.count = undefined
    this.showFiles(task)
    this.requestUpdate()
    this.load()
  }

  /** The task that is shown already keeps its open file. */
  switchTo(task) {
    if (task && task !== currentTask()) this.show(task)
  }

  /** Without an id it begins a new task. */
  continue(sessionId) {
    if (sessionId) this.switchTo(TASKS.find(({ sid }) => sid === sessionId))
    else this.show(addTask())
    this.takeQuickChatDraft()
    this.composer.focus()
  }

  /** Quick chat hands over its conversation, with what is typed there and not sent yet. */
  takeQuickChatDraft() {
    const text = localStorage.getItem(QUICK_CHAT_DRAFT)
    localStorage.removeItem(QUICK_CHAT_DRAFT)
    if (!text) return
    this.change(joinDrafts(this.draft, { message: text, attachments: [] }))
    this.composer.focus()
  }

  showFiles({ files }) {
    const button = file =>
      make('button', {
        textContent: file.name,
        ariaPressed: 'false',
        onclick: () => this.preview(file),
      })
    this.menu.replaceChildren(...files.map(button))
    this.inTurn(() => this.clearPreview())
  }

  /** A file opens only once the one before it has been saved and closed. */
  inTurn(work) {
    this.lastPreview = Promise.resolve(this.lastPreview)
      .then(work)
      .catch(error => this.notice.replaceChildren(`没有完成（${error.message}）`))
    return this.lastPreview
  }

  async clearPreview() {
    this.markOpen()
    this.files.querySelector('task-files-preview-view')?.remove()
    await this.document.switchTask()
  }

  /** A file opens beside the chat of its own task. */
  async open(name) {
    const task = taskOf(name)
    this.switchTo(task)
    await this.preview(task.files.find(file => file.name === name))
  }

  preview(file) {
    return this.inTurn(async () => {
      await this.clearPreview()
      if (file.name === FILM) this.previewFilm(file)
      else await this.document.open(file.path)
      this.markOpen(file)
    })
  }

  markOpen(file) {
    for (const button of this.menu.children) button.ariaPressed = button.textContent === file?.name
  }

  /** The client lays its own editor over the preview of a film. */
  previewFilm({ name, path }) {
    const surface = make('div', { className: 'task-files__preview' }, '这里预览文件。')
    const view = make('task-files-preview-view', {}, surface)
    const file = { file_id: path, file_name: name, local_path: path, url: fileAddress(name) }
    this.files.append(Object.assign(view, { file, active: true, inline: true }))
  }

  async follow() {
    for (;;)
      await this.load(this.count).catch(() => new Promise(again => setTimeout(again, RETRY_MS)))
  }

  async load(known = '') {
    const { sid } = currentTask()
    const messages = await sample.readChat(sid, known)
    if (sid !== currentTask().sid || messages.length === this.count) return
    this.count = messages.length
    const shown = messages.map(message => this.renderMessage(message))
    // Also after a failure, to try again with one click.
    if (!messages.length || messages.at(-1).text.startsWith('没有完成')) shown.push(this.greet())
    this.log.replaceChildren(...shown)
    this.log.scrollTop = this.log.scrollHeight
  }

  greet() {
    const button = suggestion =>
      make(
        'button',
        { className: 'suggestion', onclick: () => this.begin(suggestion) },
        make('b', {}, suggestion.title),
        make('span', {}, suggestion.detail),
      )
    const title = make('h1', {}, '你好，先试试这些')
    return make('div', { className: 'greeting' }, title, ...SUGGESTIONS.map(button))
  }

  renderMessage({ role, text, files }) {
    if (role === 'assistant') {
      const link = ([, label, name]) => {
        const onclick = event => {
          event.preventDefault()
          this.open(name)
        }
        return make('a', { href: fileAddress(name), textContent: label, onclick })
      }
      const parts = text.split(/(\[[^\]]+\]\([^)]+\))/).map(part => {
        const found = /^\[([^\]]+)\]\(([^)]+)\)$/.exec(part)
        return found ? link(found) : part
      })
      return make('div', { className: 'chat-text' }, ...parts)
    }
    const body = make('div', { className: 'chat-user-query-body', textContent: text })
    const display = make('chat-user-query-display', {}, body)
    const dizevozoUserAttachments = files.map(file => ({ ...file, mimeType: file.type }))
    display.message = { role, content: [{ type: 'text', text }], dizevozoUserAttachments }
    const cards = files.map(({ name, url }) => {
      const label = make('span', { className: 'chat-user-query-attach-card__name' }, name)
      // Shown in place of this page, the file would leave no way back.
      const link = { className: 'chat-user-query-attach-card', href: url, download: name }
      return make('a', link, label)
    })
    return make(
      'div',
      { className: 'chat-user-query-message' },
      make('div', { className: 'chat-bubble' }, display),
      make('div', { className: 'chat-user-query-attachments-shell' }, ...cards),
    )
  }

  /** Sends what is in the composer, or a captured message, which leaves the composer alone. */
  async handleSendChat(_event, options) {
    const { capturedMessage, capturedAttachments = [], onDeliveryStatus, onSendResult } = options
    const isCaptured = capturedMessage !== undefined
    const captured = { message: capturedMessage, attachments: capturedAttachments }
    const draft = isCaptured ? captured : this.draft
    const { message: text, attachments } = draft
    if (!text.trim() && !attachments.length) return
    const sid = options.deferredSessionId ?? currentTask().sid
    const key = draftKey() // the user may look at another task before the sending fails
    // At once: what is typed while the message is sent belongs to the next one.
    if (!isCaptured) this.change({ message: '', attachments: [] })
    const ok = await Promise.all(attachments.map(one => this.upload(one))).then(
      files => sample.writeChat(sid, { text, files, key: options.idempotencyKeyOverride }),
      () => false,
    )
    onDeliveryStatus?.(ok ? 'accepted' : 'failed')
    onSendResult?.(ok)
    if (!ok && !isCaptured) this.change(joinDrafts(draft, this.draftOf(key)), key)
    await this.load()
  }

  takeFiles(event, { files }) {
    if (!files.length) return // the browser puts a text into the field
    event.preventDefault()
    this.receive([...files])
  }

  /** Takes dropped or pasted files, and a text that comes with them. What is in the composer stays there. */
  async receive(files, { query: message = '', autoSend, source } = {}) {
    const attachments = files.map(file => ({
      id: crypto.randomUUID(),
      file,
      source,
      uploadState: 'waiting',
    }))
    const key = draftKey()
    const compose = () => this.change(joinDrafts(this.draftOf(key), { message, attachments }), key)
    if (autoSend)
      return this.handleSendChat(undefined, {
        capturedMessage: message,
        capturedAttachments: attachments,
        onSendResult: ok => ok || compose(),
      })
    compose()
    for (const attachment of attachments)
      this.upload(attachment).catch(() => {
        attachment.uploadState = 'error' // the sending tries again
      })
  }

  /** Unless the file has arrived already. Resolves with what a message says of it. */
  async upload(attachment) {
    const { id, file } = attachment
    const { name, type } = file
    if (!attachment.uploadResult) {
      const address = `/sample/files/${id}/${encodeURIComponent(name)}`
      const headers = { 'content-type': type || 'application/octet-stream' }
      const answer = await fetch(address, { method: 'POST', headers, body: file })
      attachment.uploadResult = await answer.json()
      delete attachment.uploadState
      this.keepDrafts()
    }
    return { name, type, url: attachment.uploadResult.url }
  }
}

function showTheme(theme) {
  const { dataset, style } = document.documentElement
  dataset.theme = style.colorScheme = theme
}

async function signOut() {
  await sample.command('ClearOrvoDeskAuthCookies')
  location.href = document.documentElement.dataset.entry
}

function switchTheme() {
  showTheme(document.documentElement.dataset.theme === 'dark' ? 'light' : 'dark')
  localStorage.setItem('theme', document.documentElement.dataset.theme)
}

const isDark = matchMedia('(prefers-color-scheme: dark)').matches
showTheme(localStorage.getItem('theme') ?? (isDark ? 'dark' : 'light'))
if (sample.isInClient) {
  const tasks = TASKS.map(({ sid, title }) => ({ title, sessionId: sid, sessionKey: SESSION }))
  void sample.command('SetFloatingBallContext', sample.ballContextOf(user))
  void sample.command('UpdateRecentTasks', { tasks, loggedIn: true })
}
// A reload would lose what the user is typing, and the page needs nothing of the core.
addEventListener('orvodesk-core-ready', event => event.preventDefault())

customElements.define('dizevozo-app', App)
window.desktopFilesDropCapabilities = {
  protocolVersion: 2,
  directPayload: true,
  optionalFilesForDirectAction: true,
  skills: true,
  transmissionParams: true,
}
window.onDesktopFilesDrop = (files, parameters) =>
  document.querySelector('dizevozo-app').receive(files, parameters)
