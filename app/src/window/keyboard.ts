/**
 * Who has the keyboard in a window with native views: the page in which the user works. Electron would give it to the
 * window's own page whenever the window becomes active, and `focus()` brings the whole window to the front. So no view
 * focuses its page by itself.
 */
import type { BrowserWindow, View, WebContents, WebContentsView } from 'electron'

/** A page that opens something this soon after a click does what the user wants. */
const CLICK_LASTS_MS = 2000
/** On the window itself, because the office runtime brings a copy of this module. */
const KEYBOARD = Symbol.for('orvodesk.keyboard')

export type Keyboard = ReturnType<typeof followKeyboard>

/** The first call begins to follow the user's input, so it comes when the window is made. */
export function keyboardOf(window: BrowserWindow): Keyboard {
  const known: BrowserWindow & { [KEYBOARD]?: Keyboard } = window
  known[KEYBOARD] ??= followKeyboard(window)
  return known[KEYBOARD]
}

function followKeyboard(window: BrowserWindow) {
  const own = window.webContents
  const followed = new WeakSet<WebContents>()
  /** The views that the user has opened, each with whether he still waits for it. */
  const awaited = new WeakMap<View, () => boolean>()
  /** Has the keyboard while the window is active. */
  let holder = own
  /** As the holder, but a click into the window's own page may only have pressed a button beside a document. */
  let inUse: WebContents | undefined
  let clickedAt = Number.NEGATIVE_INFINITY
  let inputs = 0
  let leftAt = 0

  follow(own, true)
  window.on('focus', settle)
  // The time that the user spends in a file dialog doesn't count, and macOS tells only the page of it.
  own.on('blur', () => {
    leftAt = performance.now()
  })
  own.on('focus', () => {
    if (clickedAt < leftAt) clickedAt += performance.now() - leftAt
  })

  return {
    give,
    release,

    /** To be called with each view of the window. A click in a document or a browser tab opens no other one. */
    followView(view: View, { opensViews }: { opensViews: boolean }) {
      const page = pageOf(view)
      if (page) follow(page, opensViews)
    },

    /** The user has clicked into a text of the window's own page. He types there, whatever an agent opens. */
    noteTextClick() {
      clickedAt = Number.NEGATIVE_INFINITY
      use(own)
    },

    /** The page in which the user has worked last. Undefined while he has used none, and when it is out of sight. */
    pageInUse: () => (inUse && isInSight(inUse) ? inUse : undefined),

    /**
     * To be asked when a page requests to open something, since the user and his agents open things by the same requests.
     * The answer tells later whether the user has opened it and done nothing else since.
     */
    noteOpening({ isBySystem = false } = {}): () => boolean {
      const isByUser = isBySystem || performance.now() - clickedAt <= CLICK_LASTS_MS
      const before = inputs
      return () => isByUser && inputs === before
    },

    /** The view gets the keyboard when it appears, if the user still waits for it then. */
    awaitView: (view: View, isAwaited: () => boolean) => void awaited.set(view, isAwaited),

    /** A dialog above the view keeps the keyboard. */
    viewAppeared(view: View) {
      const isAwaited = awaited.get(view)
      awaited.delete(view)
      const isOnTop = !isInSight(holder) || placeOf(pageOf(view)) > placeOf(holder)
      if (isAwaited?.() && isOnTop) give(pageOf(view))
    },

    viewHidden: (view: View) => release(pageOf(view)),

    /** For work that gives the keyboard to a view by the way: afterwards the page that had it gets it back. */
    async keepDuring<Value>(work: () => Promise<Value>): Promise<Value> {
      const before = holder
      try {
        return await work()
      } finally {
        give(before)
      }
    },
  }

  /** At once if the window is active, otherwise as soon as it is. Without a page, the window's own gets it. */
  function give(page = own) {
    use(page)
    settle()
  }

  function settle() {
    if (!isInSight(holder)) use(own)
    if (!window.isDestroyed() && window.isFocused() && !holder.isFocused()) holder.focus()
  }

  /** The page needs the keyboard no more. If it has it, the next one gets it. */
  function release(page: WebContents | undefined, next?: WebContents) {
    if (holder === page) give(next)
  }

  function follow(page: WebContents, opensViews: boolean) {
    if (followed.has(page)) return
    followed.add(page)
    // The window's own page also gets the focus when nobody has chosen it.
    if (page !== own) page.on('focus', () => isInSight(page) && use(page))
    // Agents press keys and buttons in pages too, but don't give them the focus.
    const isByUser = () => page === own || (isInSight(page) && page.isFocused())
    page.on('before-input-event', (_event, { type }) => {
      if (type !== 'keyDown' || !isByUser()) return
      inputs++
      clickedAt = Number.NEGATIVE_INFINITY
      use(page)
    })
    page.on('before-mouse-event', (_event, { type }) => {
      if (type !== 'mouseDown' || !isByUser()) return
      inputs++
      clickedAt = opensViews ? performance.now() : Number.NEGATIVE_INFINITY
      holder = page
      // The click may have made the window active, whose event then came first.
      if (page === own && !own.isFocused()) own.focus()
    })
  }

  function use(page: WebContents) {
    holder = inUse = page
  }

  function isInSight(page: WebContents): boolean {
    if (page.isDestroyed() || window.isDestroyed()) return false
    return page === own || window.contentView.children[placeOf(page)]?.getVisible() === true
  }

  /** Higher for a view that lies above another; below all of them is the window's own page. */
  function placeOf(page: WebContents | undefined): number {
    return window.contentView.children.findIndex(view => pageOf(view) === page)
  }
}

const pageOf = (view: View) => (view as Partial<WebContentsView>).webContents
