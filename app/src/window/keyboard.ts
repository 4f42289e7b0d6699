/**
 * Who has the keyboard in a window with native views: at any time one page, the `holder`.
 * - A click or a key in another page makes that the holder. So does `give`, for a dialog that the user must answer or a view
 *   that he has opened and still waits for.
 * - When the holder's view goes or is hidden, the page in which he worked before becomes the holder.
 * - While another window is active, the holder stays. It gets the keyboard back with the window, and until then keys change
 *   nothing.
 * The other variables remember his last clicks and keys, by which his doing is told from that of his agents.
 *
 * Electron would give the keyboard to the window's own page whenever the window becomes active, and `focus()` brings the
 * whole window to the front. So no view focuses its page by itself, and nobody else remembers who had the keyboard.
 */
import type { BrowserWindow, View, WebContents, WebContentsView } from 'electron'

/** What a page opens this soon after a click, the user has opened. */
const CLICK_LASTS_MS = 2000
/** A long press selects a word. */
const TOUCHES = ['gestureTap', 'gestureLongPress']
/** Pressed alone they do nothing. Windows may report those of a global shortcut only after the shortcut. */
const MODIFIERS = ['Alt', 'AltGraph', 'Control', 'Meta', 'Shift']
/** These write or delete, as characters do. `Process` is reported for each key that an input method takes. */
const WRITING_KEYS = ['Backspace', 'Dead', 'Delete', 'Process']
/** Stored on the window, since the office runtime has its own copy of this module. */
const KEYBOARD = Symbol.for('orvodesk.keyboard')

export type Keyboard = ReturnType<typeof followKeyboard>

/** Follows the user's input from the first call on, so this must be called when the window is created. */
export function keyboardOf(window: BrowserWindow): Keyboard {
  const known: BrowserWindow & { [KEYBOARD]?: Keyboard } = window
  known[KEYBOARD] ??= followKeyboard(window)
  return known[KEYBOARD]
}

function followKeyboard(window: BrowserWindow) {
  const own = window.webContents
  const followed = new WeakSet<WebContents>()
  /** The views that the user has opened. The function tells whether he is still waiting for the view. */
  const awaited = new WeakMap<View, () => boolean>()
  /** Has the keyboard while the window is active. */
  let holder = own
  /** From the window's `blur` until `settle` after its `focus`. The first keys come before that, and reach the wrong page. */
  let isAway = false
  /** The pages in which the user has worked, the latest last. Pressing a button of the window's own page is no work there. */
  let worked: WebContents[] = []
  let clickedAt = Number.NEGATIVE_INFINITY
  /** His last clicks, and the keys that can press a button or a link. */
  let acts: { page: WebContents; at: number }[] = []
  /** The pages into whose present document he has clicked or typed. */
  const touched = new WeakSet<WebContents>()
  /** Tells of a click or key that a page gets whether it is an agent's. */
  const agents = new WeakMap<WebContents, () => boolean>()
  /** The page in which he is typing: his last key wrote or deleted something there. A space then presses no button. */
  let typingIn: WebContents | undefined
  /** Whether his last click or key was in a document, film or browser tab, where nothing of the workspace can be pressed. */
  let isInContent = false
  let clicks = 0
  let keys = 0
  let typedAt = Number.NEGATIVE_INFINITY

  follow(own, true)
  window.on('blur', () => {
    isAway = true
  })
  const events: NodeJS.EventEmitter = window
  // The view that had the keyboard may have closed together with a dialog of macOS.
  for (const event of ['focus', 'sheet-end'])
    events.on(event, () => {
      settle()
      setImmediate(settle) // on macOS the window is focused only after these events
    })
  leaveOutDialogs(window, duration => {
    clickedAt += duration
    for (const act of acts) act.at += duration
  })

  return {
    give,
    release,

    /** To be called with each view of the window. `opensViews`: whether a click in it can open another one. */
    followView(view: View, { opensViews }: { opensViews: boolean }) {
      const page = pageOf(view)
      if (page) follow(page, opensViews)
    },

    /** The user has clicked into a text of the window's own page or of its overlay. He types there, whatever an agent opens. */
    noteTextClick() {
      clickedAt = Number.NEGATIVE_INFINITY
      if (holder === own) use(own) // otherwise he has already clicked elsewhere
    },

    /**
     * The user has tapped a frame of the window's own page, `age` milliseconds ago. Electron reports no taps in frames of
     * other sites. He keeps the keyboard where he has clicked or typed since, and in another program.
     */
    noteTap(age: number) {
      const at = performance.now() - age
      const isLatest = typedAt <= at && !acts.some(act => act.at > at)
      if (isLatest && window.isFocused()) press(own, true)
    },

    /**
     * To be asked when a page requests to open something, since the user and his agents open things by the same requests.
     * The answer tells later whether the user has opened it and done nothing else since. `mayType`: what he types at once is
     * already meant for it.
     */
    noteOpening({ isByUser = false, mayType = false } = {}): () => boolean {
      const isOpenedByUser = isByUser || performance.now() - clickedAt <= CLICK_LASTS_MS
      const count = () => clicks + (mayType ? 0 : keys)
      const before = count()
      return () => isOpenedByUser && count() === before
    },

    /** The view gets the keyboard when it appears, if the user still waits for it then. */
    awaitView: (view: View, isAwaited: () => boolean) => void awaited.set(view, isAwaited),

    viewAppeared(view: View) {
      const isAwaited = awaited.get(view)
      awaited.delete(view)
      if (isAwaited?.()) give(pageOf(view))
    },

    viewHidden: (view: View) => release(pageOf(view)),

    /** For a page in which agents work too: Electron reports their clicks and keys like the user's, and each is asked about once. */
    shareWithAgents: (page: WebContents, isByAgent: () => boolean) =>
      void agents.set(page, isByAgent),

    hasTouched: (page: WebContents) => touched.has(page),

    isTypingIn: (page: WebContents) => typingIn === page,

    isInContent: () => isInContent,

    /** Whether what happens now is the user's doing: he has just pressed a button, a link or Enter, in `page` and after `since`. */
    hasJustActed: ({ page, since = 0 }: { page?: WebContents; since?: number }) =>
      acts.some(act => isRecent(act) && act.at > since && (!page || act.page === page)),

    /** To be called after a question that his last acts have brought up, or for a page in which an agent acts now. */
    forgetActs(page?: WebContents) {
      acts = page ? acts.filter(act => act.page !== page) : []
    },

    /** For work that gives the keyboard to a view by the way. What the user types meanwhile doesn't say that he works there. */
    async keepDuring<Value>(work: () => Promise<Value>): Promise<Value> {
      const [before, clicksBefore] = [holder, clicks]
      try {
        return await work()
      } finally {
        if (clicks === clicksBefore) use(before)
        settle()
      }
    },
  }

  /**
   * Gives the page the keyboard, now or when the window becomes active. The default is the window's own page. A dialog above
   * the page keeps it, and the page gets it afterwards.
   */
  function give(page = own) {
    const isCovered = page !== own && isInSight(holder) && placeOf(holder) > placeOf(page)
    for (const each of isCovered ? [page, holder] : [page]) use(each)
    settle()
  }

  /** To be called when the page no longer needs the keyboard. If it had it, `next` gets it: where the user worked before. */
  function release(page: WebContents | undefined, next?: WebContents) {
    worked = worked.filter(other => other !== page)
    if (holder !== page) return
    use(next ?? lastWorked())
    settle()
  }

  /** Undoes what Electron has done to the keyboard. */
  function settle() {
    if (!isInSight(holder)) use(lastWorked())
    if (!isInSight(holder) || !window.isFocused()) return
    isAway = false
    if (!holder.isFocused()) holder.focus()
  }

  function follow(page: WebContents, opensViews: boolean) {
    if (followed.has(page)) return
    followed.add(page)
    page.on('did-navigate', () => {
      touched.delete(page)
      if (typingIn === page) typingIn = undefined
      acts = acts.filter(act => act.page !== page)
    })
    // Electron gives the keyboard to each page that comes back from a crash, most often as soon as its load starts.
    let hasCrashed = false
    const comeBack = () => {
      if (hasCrashed) settle()
      hasCrashed = false
    }
    page.on('did-navigate', comeBack).on('did-fail-load', comeBack)
    // Later, since the focus comes before the click by which the user may have given it.
    page.on('focus', () => hasCrashed && setImmediate(settle))
    page.on('render-process-gone', () => {
      hasCrashed = true
    })
    page.on('before-input-event', (_event, { type, key }) => {
      if (type !== 'keyDown') return
      const isByAgent = agents.get(page)?.()
      if (!hasFocus(page)) return
      if (!isAway) use(page)
      if (isByAgent || MODIFIERS.includes(key)) return
      keys++
      typedAt = performance.now()
      clickedAt = Number.NEGATIVE_INFINITY
      touched.add(page)
      isInContent = !opensViews
      const isPress = key === 'Enter' || (key === ' ' && typingIn !== page)
      if (isPress) noteAct(page)
      const isWriting = !isPress && (key.length === 1 || WRITING_KEYS.includes(key))
      typingIn = isWriting ? page : undefined
    })
    page.on('before-mouse-event', (_event, { type }) => {
      if (type === 'mouseDown') press(page, opensViews)
    })
    // A touchscreen sends no mouse events.
    page.on('input-event', (_event, { type }) => {
      if (TOUCHES.includes(type)) press(page, opensViews)
    })
    if (page !== own) page.once('destroyed', () => release(page))
  }

  function press(page: WebContents, opensViews: boolean) {
    const isByAgent = agents.get(page)?.()
    if (!hasFocus(page)) return
    if (!isByAgent) {
      clicks++
      noteAct(page)
      clickedAt = opensViews ? performance.now() : Number.NEGATIVE_INFINITY
      touched.add(page)
      typingIn = undefined
      isInContent = !opensViews
    }
    if (page !== own) return use(page)
    holder = own
    // The click may have made the window active, whose event then came first.
    if (!own.isFocused()) own.focus()
  }

  function noteAct(page: WebContents) {
    acts = [...acts.filter(isRecent), { page, at: performance.now() }]
  }

  /** Agents press keys and buttons in pages too, but don't give them the focus. */
  function hasFocus(page: WebContents): boolean {
    return page === own || (isInSight(page) && page.isFocused())
  }

  function use(page: WebContents) {
    holder = page
    worked = [...worked.filter(other => other !== page), page]
  }

  function lastWorked(): WebContents {
    return worked.findLast(isInSight) ?? own
  }

  function isInSight(page: WebContents): boolean {
    if (page.isDestroyed() || window.isDestroyed()) return false
    return page === own || window.contentView.children[placeOf(page)]?.getVisible() === true
  }

  /** The view's position, which is higher for views further up. The window's own page is below all of them. */
  function placeOf(page: WebContents): number {
    return window.contentView.children.findIndex(view => pageOf(view) === page)
  }
}

/**
 * Reports how long each system dialog of the window was open, also those that its pages open to choose files. macOS shows
 * them as sheets of the window; Windows disables the window before it loses the focus to one.
 */
function leaveOutDialogs(window: BrowserWindow, leaveOut: (duration: number) => void) {
  const isMac = process.platform === 'darwin'
  const events: NodeJS.EventEmitter = window
  let openedAt: number | undefined
  events.on(isMac ? 'sheet-begin' : 'blur', () => {
    if (window.isDestroyed()) return
    if (isMac || !window.isEnabled()) openedAt = performance.now()
  })
  events.on(isMac ? 'sheet-end' : 'focus', () => {
    if (openedAt !== undefined) leaveOut(performance.now() - openedAt)
    openedAt = undefined
  })
}

const isRecent = ({ at }: { at: number }) => performance.now() - at <= CLICK_LASTS_MS
const pageOf = (view: View) => (view as Partial<WebContentsView>).webContents
