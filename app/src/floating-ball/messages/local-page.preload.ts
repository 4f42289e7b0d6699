/** The bridge script of the floating ball's own pages. The window's token stays here, out of the page's reach. */
import { contextBridge } from 'electron'
import { ask, askNow, subscribe } from '../../lib/messages.preload'
import { PAGE_ARGUMENTS } from '../../window/page-arguments'
import { CHANNELS, SURFACE_ARGUMENT, TOKEN_ARGUMENT } from '../channels'
import { argumentValue } from '../quick-chat/page/frame-arguments'
import type { FloatingBallBridge } from './local-bridge'

/**
 * Used without awaiting, so the token and the surface are known before the bridge is built and
 * exposed.
 */
const given = askNow(PAGE_ARGUMENTS)
const token = argumentValue(given, TOKEN_ARGUMENT)

const bridge: FloatingBallBridge = {
  surface: argumentValue(given, SURFACE_ARGUMENT),
  platform: process.platform,
  getState: () => ask(CHANNELS.GET_STATE, { token }),
  getPetImage: () => ask(CHANNELS.PET_IMAGE, { token }),
  // `openPetTask(3)` sends `{ index: 3, token }`, while an identity is spread into `taskId` and
  // `turnId`. The token comes last here and in the other spreads, so a `token` key in the page's
  // value cannot replace the window's own.
  openPetTask: task =>
    ask(CHANNELS.PET_OPEN_TASK, { ...(typeof task === 'number' ? { index: task } : task), token }),
  dismissPetTask: identity => ask(CHANNELS.PET_DISMISS_TASK, { ...identity, token }),
  // Shares its channel with the single dismissal. The receiving route tells the two apart by the
  // `identities` key.
  dismissPetTasks: value => ask(CHANNELS.PET_DISMISS_TASK, { ...value, token }),
  resizePetCards: layout => ask(CHANNELS.PET_CARDS_LAYOUT, { ...layout, token }),
  setPetActivityMode: value => ask(CHANNELS.PET_ACTIVITY_MODE, { ...value, token }),
  setPetHovered: hovered => ask(CHANNELS.PET_HOVER, { hovered, token }),
  openEntry: () => ask(CHANNELS.OPEN_ENTRY, { token }),
  drag: phase => ask(CHANNELS.BALL_DRAG, { phase, token }),
  menuAction: action => ask(CHANNELS.MENU_ACTION, { action, token }),
  getPromptPreview: () => ask(CHANNELS.PROMPT_PREVIEW, { token }),
  promptAction: intent => ask(CHANNELS.PROMPT_ACTION, { intent, token }),
  closePrompt: () => ask(CHANNELS.PROMPT_CLOSE, { token }),
  // The listener is called without arguments, so it learns that the prompt changed but not how,
  // and has to ask for the preview again. Anything but a function gets an unsubscribe that does
  // nothing.
  onPromptChanged: listener =>
    typeof listener === 'function'
      ? subscribe(CHANNELS.PROMPT_CHANGED, () => listener())
      : () => {},
  onStateChanged: listener => subscribe(CHANNELS.STATE_CHANGED, listener),
}

contextBridge.exposeInMainWorld('floatingBall', Object.freeze(bridge))
