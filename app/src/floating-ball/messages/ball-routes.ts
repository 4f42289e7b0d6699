/** The requests of the ball, its menu and the screenshot prompt. */
import { CHANNELS } from '../channels'
import type { MessageHost, WindowCallbacks } from '../contracts'
import { type MenuAction, OK, refusal } from '../records'
import { INVALID_ARGUMENT, isOneOf, type Route } from './route'

/**
 * What choosing one menu item does, and whether the choice is reported.
 */
interface MenuItem {
  /** The item's name in the product event, when it has one. */
  set?: string
  /**
   * A result of null or undefined is answered as NOT_FOUND by choose.
   */
  run(): unknown
}

/**
 * The host works the windows themselves, while the callbacks carry the request on to the rest of
 * the program.
 */
export function ballRoutes(host: MessageHost, callbacks: WindowCallbacks): Route[] {
  const reportClick = (fields: Record<string, string>) =>
    callbacks.reportProductEvent({ page: 'floatball', action: 'click', ...fields })

  return [
    {
      channel: CHANNELS.GET_STATE,
      surface: 'any',
      // Without a cards part in the host, a cards page gets the general state like the others.
      handle: (_, { surface }) => ({
        ok: true,
        value: surface === 'cards' && host.cards ? host.cards.state() : callbacks.getState(),
      }),
    },
    { channel: CHANNELS.OPEN_ENTRY, surface: 'ball', handle: clickBall },
    {
      channel: CHANNELS.BALL_DRAG,
      surface: 'ball',
      keys: ['phase'],
      handle({ phase }) {
        if (!isOneOf(['down', 'up'], phase)) return INVALID_ARGUMENT
        host.dragBall(phase)
        return OK
      },
    },
    {
      channel: CHANNELS.MENU_ACTION,
      surface: 'menu',
      keys: ['action'],
      handle: ({ action }) => choose(action),
    },
    {
      channel: CHANNELS.PROMPT_PREVIEW,
      surface: 'prompt',
      // A prompt without an image passes an empty handle on.
      handle: (_, { imageHandle = '' }) => callbacks.onPromptPreview(imageHandle),
    },
    {
      channel: CHANNELS.PROMPT_ACTION,
      surface: 'prompt',
      keys: ['intent'],
      handle: ({ intent }, { imageHandle = '' }) => callbacks.onPromptAction(intent, imageHandle),
    },
    {
      channel: CHANNELS.PROMPT_CLOSE,
      surface: 'prompt',
      handle() {
        // Only a prompt that is on screen counts as closed by a click. Hiding it and answering OK
        // happen either way.
        if (host.isPromptVisible()) reportClick({ block: 'screenshot_prompt', set: 'close' })
        host.hidePrompt()
        return OK
      },
    },
  ]

  function clickBall() {
    // Asked before all else, or the end of a drag would open or close the chat.
    if (host.takeDragMoved()) return OK // the click that ends a drag
    // A second click closes the chat, and only the opening click is reported.
    if (host.isQuickChatOpen()) {
      host.dismissQuickChat()
      return OK
    }
    reportClick({ set: 'open_entry' })
    return callbacks.onOpenQuickChat()
  }

  function choose(action: unknown) {
    // Built anew for each choice, because what hide does depends on whether a pet is selected at
    // that moment.
    const items = menuItems()
    // Object.hasOwn keeps out inherited names: "toString" is an invalid argument and not a menu
    // item.
    if (typeof action !== 'string' || !Object.hasOwn(items, action)) return INVALID_ARGUMENT
    const { set, run } = items[action as MenuAction]
    if (set) reportClick({ block: 'menu', set })
    host.destroyMenu()
    // An optional pet callback that is absent yields undefined, and so NOT_FOUND. The menu is gone
    // by then in any case.
    return run() ?? refusal('NOT_FOUND')
  }

  function menuItems(): Record<MenuAction, MenuItem> {
    // With a pet selected, hide collapses the pet and reports no click. Otherwise it hides the
    // ball until restart.
    const isPetMode = !!callbacks.getState().pets?.selectedPetId
    return {
      open_main: { set: 'open_main', run: () => callbacks.onOpenMain(null) },
      open_entry: { set: 'open_chat', run: () => callbacks.onOpenQuickChat() },
      hide: isPetMode
        ? { run: () => callbacks.onPetCollapse?.() }
        : { set: 'hide', run: () => callbacks.onHideUntilRestart() },
      restore_ball: { run: () => callbacks.onPetRestoreBall?.() },
      disable: { set: 'disable', run: () => callbacks.onDisable() },
    }
  }
}
