/** What the scripts of the sample pages share, as the global `sample`. */

const USER_LIMIT_MS = 2000
const FIRST_USER = '10001'

window.sample = {
  isInClient: 'AppCmd' in window.external,
  askDevice,

  /** Runs one of the client's commands. Returns its answer, parsed when it is JSON. */
  command(name, input = '') {
    const text = typeof input === 'string' ? input : JSON.stringify(input)
    return new Promise((resolve, reject) => {
      external.AppCmd('', '', name, text, '', (status, answer) =>
        status === 0 ? resolve(parse(answer)) : reject(new Error(`${name} 失败`)),
      )
    })
  },

  /** Who is signed in. Without an answer, as when there is no network, it is who was the last time. */
  async readUser() {
    const isKnown = !!localStorage.getItem('user')
    try {
      const signal = isKnown ? AbortSignal.timeout(USER_LIMIT_MS) : undefined
      const answer = await fetch('/api/user/info', { signal })
      if (answer.ok) localStorage.setItem('user', JSON.stringify((await answer.json()).data))
      else if (answer.status === 401) localStorage.removeItem('user')
    } catch {
      // The stored one serves.
    }
    return JSON.parse(localStorage.getItem('user') ?? '{}')
  },

  /** A film's unsent changes belong to the task, and so each user has tasks of his own. */
  taskOf: ({ uid }, sid) => (uid === FIRST_USER ? sid : `${sid}-${uid}`),

  /**
   * Calls `show` with the id of the task that quick chat, a pet, a notification or the tray's menu opens here. A new task
   * has none.
   */
  onTaskOpened(show) {
    addEventListener('orvodesk:floating-open-main', ({ detail }) => show(detail.sessionId))
    const early = window.__orvoFloatingOpenMainTarget
    if (early) show(early.sessionId)
    window.openUrlCallback = link => {
      const { pathname, searchParams } = new URL(link)
      const sessionId = searchParams.get('sessionId')
      if (pathname.endsWith('/new') || (pathname.endsWith('/history') && sessionId)) show(sessionId)
    }
  },

  /** A task's messages. With `known`, once there is another number of them, or after a while. */
  async readChat(task, known = '') {
    const answer = await fetch(`/sample/chats/${task}?known=${known}`)
    if (!answer.ok) throw new Error('对话没有打开')
    return answer.json()
  },

  /** A key names the sending, so that what is sent twice counts once. Returns whether it has arrived. */
  async writeChat(task, { text, files = [], key = crypto.randomUUID() }) {
    const body = JSON.stringify({ key, role: 'user', text, files })
    const sent = fetch(`/sample/chats/${task}`, { method: 'POST', body })
    return sent.then(
      ({ ok }) => ok,
      () => false, // there is no network
    )
  },

  /** While the work is under way, further calls do nothing, such as the second one of a double click. */
  oneAtATime(work) {
    let isBusy = false
    return async input => {
      if (isBusy) return
      isBusy = true
      try {
        await work(input)
      } finally {
        isBusy = false
      }
    }
  },

  /** Enter sends, unless it ends a line or picks a word in an input method. */
  sendOnEnter(field, send) {
    field.addEventListener('keydown', event => {
      if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return
      event.preventDefault()
      send()
    })
  },

  /** Adds a section to the device page, when that runs in the client. What fails in it is shown in it. */
  section(id, title, build) {
    if (sample.isInClient) sample.card(id, title, build)
  },

  card(id, title, build) {
    const element = add(document.querySelector('#sections'), 'section', { id })
    add(element, 'h2', { textContent: title })
    const [rows, buttons, failure] = ['dl', 'footer', 'output'].map(tag => add(element, tag))

    async function attempt(work) {
      failure.textContent = ''
      try {
        await work()
      } catch (error) {
        failure.textContent = error.message
      }
    }

    /** Returns the function that shows a value in the row. */
    function row(name, label) {
      add(rows, 'dt', { textContent: label })
      const cell = add(rows, 'dd', { id: `${id}-${name}` })
      return value => {
        cell.textContent = value
      }
    }

    /** Takes no second click until its work is done. */
    function button(name, textContent, work) {
      const onclick = async () => {
        made.disabled = true
        await attempt(work)
        made.disabled = false
      }
      const made = add(buttons, 'button', { id: `${id}-${name}`, textContent, onclick })
    }

    attempt(() => build({ element, row, button }))
  },
}

function add(parent, tag, properties) {
  return parent.appendChild(Object.assign(document.createElement(tag), properties))
}

function parse(text) {
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}

/** Calls one method of the device through its gateway. */
async function askDevice(method, params, { isCloudDown }) {
  const url = `wss://${location.host}/api/vude/ws${isCloudDown ? '?down' : ''}`
  const socket = new WebSocket(url, ['sample-gateway', 'ticket.sample-ticket'])
  const receive = () =>
    new Promise((resolve, reject) => {
      socket.onmessage = ({ data }) => resolve(JSON.parse(data))
      socket.onclose = ({ code }) => reject(new Error(`连接已断开（${code}）`))
    })

  async function ask(method, params) {
    socket.send(JSON.stringify({ type: 'req', id: method, method, params }))
    const { ok, payload, error } = await receive()
    if (!ok) throw Object.assign(new Error(`请求被拒绝（${error.code}）`), { code: error.code })
    return payload
  }

  try {
    await receive() // the challenge
    await ask('connect', { minProtocol: 3, maxProtocol: 3 })
    return await ask(method, params)
  } finally {
    socket.close()
  }
}
