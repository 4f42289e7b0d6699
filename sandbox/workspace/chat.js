/**
 * The workspace as its users see it: tasks on the left, the chosen task's chat, and its files beside that. The elements
 * and properties are those that the client finds in the real page.
 */

const FILM = '流光视频编辑器.workbench'
const FOLDER = '/workspace/agents/sample/.od/projects/film/video-project'
const TASKS = [
  { sid: 'sample-task', title: '海边的早晨', files: [{ name: FILM, path: `${FOLDER}/${FILM}` }] },
  { sid: 'sample-notes', title: '整理会议记录', files: [] },
]
const SESSION = 'sample-session'
const RETRY_MS = 1000

function make(tag, properties = {}, ...children) {
  const { data, ...rest } = properties
  const element = Object.assign(document.createElement(tag), rest)
  for (const [name, value] of Object.entries(data ?? {})) element.setAttribute(name, value)
  element.append(...children)
  return element
}

const query = () => new URLSearchParams(location.search)
const currentTask = () => TASKS.find(({ sid }) => sid === query().get('sid')) ?? TASKS[0]
const draftKey = () => `${query().get('session')}::${query().get('sid')}`
const addressOf = ({ sid }) => `/chat?sid=${sid}&session=${SESSION}`
const fileAddress = name => `${location.origin}/sample/files/${name}?file_name=${name}`

class App extends HTMLElement {
  /** What is typed into the composers and not sent yet. */
  chatDraftBySessionKey = new Map()
  /** Of the shown messages; undefined until the task's are there. */
  count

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
    this.append(this.tasks, make('div', { className: 'chat' }, this.log, form), this.files)

    this.composer.oninput = () => this.change({ message: this.composer.value })
    form.onsubmit = event => {
      event.preventDefault()
      this.handleSendChat(event, {})
    }
    window.addEventListener('popstate', () => this.show())
    this.show()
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
      make('button', { textContent: '切换深浅', onclick: switchTheme }),
      make('a', { href: '/board', textContent: '功能面板' }),
    )
    this.count = undefined
    this.showFiles(task)
    this.requestUpdate()
    this.load()
  }

  showFiles({ files }) {
    const button = file =>
      make('button', { textContent: file.name, onclick: () => this.preview(file) })
    this.files.replaceChildren(make('menu', {}, ...files.map(button)))
  }

  /** The client lays its own editor over the preview of a film. */
  preview({ name, path }) {
    this.files.querySelector('task-files-preview-view')?.remove()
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
    const answer = await fetch(`/sample/chats/${sid}?known=${known}`)
    const messages = await answer.json()
    if (sid !== currentTask().sid || messages.length === this.count) return
    this.count = messages.length
    this.log.replaceChildren(...messages.map(message => this.renderMessage(message)))
    this.log.scrollTop = this.log.scrollHeight
  }

  renderMessage({ role, text, files }) {
    if (role === 'assistant') {
      const link = ([, label, name]) => {
        const onclick = event => {
          event.preventDefault()
          this.preview(currentTask().files.find(file => file.name === name))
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
    const key = options.idempotencyKeyOverride ?? crypto.randomUUID()
    const sid = options.deferredSessionId ?? currentTask().sid
    const body = JSON.stringify({ key, role: 'user', text, files })
    const { ok } = await fetch(`/sample/chats/${sid}`, { method: 'POST', body })
    options.onDeliveryStatus?.(ok ? 'accepted' : 'failed')
    options.onSendResult?.(ok)
    if (ok && !options.capturedMessage) this.change({ message: '', attachments: [] })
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

function switchTheme() {
  const { dataset, style } = document.documentElement
  dataset.theme = dataset.theme === 'dark' ? 'light' : 'dark'
  style.colorScheme = dataset.theme
}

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
