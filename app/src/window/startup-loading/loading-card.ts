/** The loading window's part in a start: it shows the preparation, and after a failed repair takes the user's choice. */
import type { BrowserWindow } from 'electron'
import { publicErrorCode } from '../../lib/coded-error'
import { type MessageHandlers, type Sender, senderIf } from '../../lib/message-handlers'
import {
  type RepairAnswer,
  STARTUP_CONTINUE_CHANNEL,
  STARTUP_REPAIR_CHANNEL,
} from './startup-loading-messages'

export type Repair = (request: {
  automatic: boolean
  reason: string
}) => Promise<{ state: string; error?: unknown }>

export interface LoadingCardOptions {
  createWindow: () => BrowserWindow
  sendStartupProgress: (window: BrowserWindow, report: unknown) => unknown
  /** The main window opens hidden, and replaces the card once it can show something. */
  openMainWindow: () => unknown
}

export function createLoadingCard(options: LoadingCardOptions) {
  const { openMainWindow } = options
  let window: BrowserWindow | null = null
  const living = () => (window?.isDestroyed() ? null : window)
  const isOwnPage = ({ contents }: Sender) => contents === living()?.webContents

  return {
    open(): BrowserWindow {
      window = options.createWindow()
      return window
    },

    showProgress(report: unknown) {
      const card = living()
      if (card) options.sendStartupProgress(card, report)
    },

    /** The runtimes are there: the main window need not wait for the core. */
    giveWay() {
      if (living()) openMainWindow()
    },

    answerButtons(handlers: MessageHandlers, repair: Repair) {
      // While the card is open, only its own page may ask. Later everybody may, and hears that it is NOT_READY.
      const mayAskForRepair = senderIf(sender => !living() || isOwnPage(sender))
      handlers.answer(STARTUP_REPAIR_CHANNEL, mayAskForRepair, refusal('FORBIDDEN'), () =>
        living() ? repairForUser(repair) : refusal('NOT_READY'),
      )
      handlers.answer(STARTUP_CONTINUE_CHANNEL, senderIf(isOwnPage), { succ: false }, () => {
        openMainWindow()
        return { succ: true }
      })
    },
  }

  /** After a failure the card stays, and the repair's last report has brought its buttons back. */
  async function repairForUser(repair: Repair): Promise<RepairAnswer> {
    const { state, error } = await repair({ automatic: false, reason: 'startup-loading-manual' })
    if (state !== 'repaired') {
      return { ...refusal(publicErrorCode(error, 'RUNTIME_REPAIR_FAILED')), state }
    }
    openMainWindow()
    return { succ: true, state }
  }
}

function refusal(code: string): RepairAnswer {
  return { succ: false, error: { code } }
}
