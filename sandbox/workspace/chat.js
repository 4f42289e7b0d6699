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
const draftKey = () => `${query().get('session')}::${query().get('sid')}`
const addressOf = ({ sid }) => `/chat?sid=${sid}&session=${SESSION}`
const fileAddress = name => `${location.origin}/sample/files/${name}?file_name=${name}`

class App extends HTMLElement {
  /** What is typed into the composers and not sent yet. */
  chatDraftBySessionKey = new Map()
  /** Of the shown messages; undefined until the task's are there. */
  count

  /** Opens a suggestion's file, and sends its message if it has one. */
  begin = sample.oneAtATime(async ({ file, message }) => {
    await this.open(file)
    if (message) await this.handleSendChat(undefined, { capturedMessage: message })
  })

  connectedCallback() {
    this.tasks = make('nav', { ariaLabel: '任务' })
    this.user = make('b')
    sample.readUserName().then(
      name => this.user.replaceChildren(name),
      () => {}, // without a network the name stays away
    )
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
    this.append(this.tasks, this.files, chat)

    this.composer.oninput = () => this.change({ message: this.composer.value })
    sample.sendOnEnter(this.composer, () => form.requestSubmit())
    form.onsubmit = event => {
      event.preventDefault()
      this.handleSendChat(event, {})
    }
    window.addEventListener('popstate', () => this.show())
    window.addEventListener('orvodesk:floating-open-main', ({ detail }) => this.continue(detail))
    this.show()
    if (window.__orvoFloatingOpenMainTarget) this.continue(window.__orvoFloatingOpenMainTarget)
    this.follow()
  }

  get draft() {
    return this.chatDraftBySessionKey.get(draftKey()) ?? { message: '', attachments: [] }
  }

  change(part) {
    const draft = { ...this.draft, ...part }
    this.chatDraftBySessionKey = new Map(this.chatDraftBySessionKey).set(draftKey(), draft)
    this.requestUpdate()
  }

  requestUpdate() {
    const { message, attachments } = this.draft
    if (this.composer.value !== message) this.composer.value = message
    this.attachments.replaceChildren(...attachments.map(({ file }) => make('span', {}, file.name)))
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
      this.user,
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

  /** Quick chat hands over its conversation, with what is typed there and not sent yet. */
  continue({ sessionId }) {
    this.switchTo(TASKS.find(({ sid }) => sid === sessionId))
    const drafts = [this.draft.message, localStorage.getItem('quick-chat-draft')]
    this.change({ message: drafts.filter(Boolean).join('\n') })
    localStorage.removeItem('quick-chat-draft')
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
      return make('a', { className: 'chat-user-query-attach-card', href: url }, label)
    })
    return make(
      'div',
      { className: 'chat-user-query-message' },
      make('div', { className: 'chat-bubble' }, display),
      make('div', { className: 'chat-user-query-attachments-shell' }, ...cards),
    )
  }

  async handleSendChat(_event, options) {
    const { message, attachments } = this.draft
    const text = options.capturedMessage ?? message
    const sent = options.capturedAttachments ?? attachments
    if (!text.trim()) return
    const files = sent.map(({ file, uploadResult }) => {
      const { name, type } = file
      return { name, type, url: uploadResult.url }
    })
    const sid = options.deferredSessionId ?? currentTask().sid
    // At once: what is typed while the message is sent belongs to the next one.
    if (!options.capturedMessage) this.change({ message: '', attachments: [] })
    const ok = await sample.writeChat(sid, { text, files, key: options.idempotencyKeyOverride })
    options.onDeliveryStatus?.(ok ? 'accepted' : 'failed')
    options.onSendResult?.(ok)
    if (!ok && !options.capturedMessage)
      this.change({ message: text + this.draft.message, attachments })
    await this.load()
  }

  /** Puts files and a text into the composer, as when they are dropped there. */
  async receive(files, { query = '', autoSend }) {
    const attachments = files.map(file => ({
      id: crypto.randomUUID(),
      file,
      uploadState: 'waiting',
    }))
    this.change({ message: query, attachments })
    const uploaded = attachments.map(async attachment => {
      const { name, type } = attachment.file
      const address = `/sample/files/${attachment.id}/${encodeURIComponent(name)}`
      const headers = { 'content-type': type || 'application/octet-stream' }
      const answer = await fetch(address, { method: 'POST', headers, body: attachment.file })
      attachment.uploadResult = await answer.json()
      delete attachment.uploadState
    })
    if (!autoSend) return
    await Promise.all(uploaded)
    await this.handleSendChat(undefined, {})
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
  void sample.command('SetFloatingBallContext', sample.ballContext)
  void sample.command('UpdateRecentTasks', { tasks, loggedIn: true })
}
/** From the tray's menu and from notifications. A click on the tray's icon only brings the window to the front. */
window.openUrlCallback = link => {
  if (link.endsWith('/show-window')) return
  const sessionId = new URL(link).searchParams.get('sessionId')
  document.querySelector('dizevozo-app').continue({ sessionId })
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
