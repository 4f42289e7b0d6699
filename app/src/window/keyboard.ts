/**
 * Who has the keyboard in a window with native views: the page in which the user works. Electron would give it to the
 * window's own page whenever the window becomes active, and `focus()` brings the whole window to the front. So no view
 * focuses its page by itself.
 */
import type { BrowserWindow, View, WebContents, WebContentsView } from 'electron'

/** What a page opens this soon after a click, the user has opened. */
const CLICK_LASTS_MS = 2000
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
  /** As the holder, but a click into the window's own page may only have pressed a button beside a document. */
  let inUse: WebContents | undefined
  let clickedAt = Number.NEGATIVE_INFINITY
  let inputs = 0
  let leftAt = 0

  follow(own, true)
  window.on('focus', settle)
  // The time in a file dialog doesn't count. macOS reports it only to the page, not to the window.
  own.on('blur', () => {
    leftAt = performance.now()
  })
  own.on('focus', () => {
    if (clickedAt < leftAt) clickedAt += performance.now() - leftAt
  })

  return {
    give,
    release,

    /** To be called with each view of the window. `opensViews`: whether a click in it can open another one. */
    followView(view: View, { opensViews }: { opensViews: boolean }) {
      const page = pageOf(view)
      if (page) follow(page, opensViews)
    },

    /** The user has clicked into a text of the window's own page. He types there, whatever an agent opens. */
    noteTextClick() {
      clickedAt = Number.NEGATIVE_INFINITY
      use(own)
    },

    /** The page in which the user has last worked. Undefined if there is none, or if it is no longer visible. */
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

    /** If a dialog lies above the view, the dialog keeps the keyboard. */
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

  /** Gives the page the keyboard, now or when the window becomes active. The default is the window's own page. */
  function give(page = own) {
    use(page)
    settle()
  }

  function settle() {
    if (!isInSight(holder)) use(own)
    if (!window.isDestroyed() && window.isFocused() && !holder.isFocused()) holder.focus()
  }

  /** To be called when the page no longer needs the keyboard. If it had it, `next` gets it. */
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

  /** The view's position, which is higher for views further up. The window's own page is below all of them. */
  function placeOf(page: WebContents | undefined): number {
    return window.contentView.children.findIndex(view => pageOf(view) === page)
  }
}

const pageOf = (view: View) => (view as Partial<WebContentsView>).webContents
