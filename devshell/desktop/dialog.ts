/** Electron's `dialog`. A test reads what was shown and queues the user's answers; otherwise a person is asked. */
import type { Dialog, MessageBoxOptions, OpenDialogOptions, SaveDialogOptions } from 'electron'
import { makers } from '../makers.ts'
import { gap, shellObject } from '../shell-object.ts'
import { type Answer, person } from './person.ts'

type DialogOptions = Partial<
  MessageBoxOptions & OpenDialogOptions & Omit<SaveDialogOptions, 'properties'>
>

export interface ShownDialog extends DialogOptions {
  kind: 'message' | 'error' | 'open' | 'save'
  /** The id of the window that the dialog is attached to. */
  windowId?: number
}

export const shownDialogs: ShownDialog[] = []

/**
 * Each dialog takes the first one; with none left, and nobody to ask, it is cancelled. A promise keeps its dialog open.
 * `DEVSHELL_DIALOG_ANSWERS`, a JSON list, answers the dialogs of the start, which come before a test can act.
 */
export const dialogAnswers: (Answer | Promise<Answer>)[] = JSON.parse(
  process.env.DEVSHELL_DIALOG_ANSWERS ?? '[]',
)

export const dialog = shellObject<Dialog>('dialog', {
  showErrorBox(title, detail) {
    const shown = { kind: 'error', title, detail } as const
    shownDialogs.push(shown)
    person.askSync?.(shown)
    console.error(`[dialog] ${title}\n${detail}`)
  },
  async showMessageBox(...args: unknown[]) {
    const options = args.at(-1) as MessageBoxOptions
    const stopsClient = process.platform === 'darwin' && !args.toReversed()[1]
    const given = stopsClient ? showSync(args) : await show('message', args)
    const { button, checkboxChecked = options.checkboxChecked } = given
    return { response: responseOf(options, button), checkboxChecked: checkboxChecked ?? false }
  },
  showMessageBoxSync: (...args: unknown[]) =>
    responseOf(args.at(-1) as MessageBoxOptions, showSync(args).button),
  async showOpenDialog(...args: unknown[]) {
    const { paths } = await show('open', args)
    return { canceled: !paths, filePaths: paths ?? [] }
  },
  async showSaveDialog(...args: unknown[]) {
    const { paths } = await show('save', args)
    return { canceled: !paths, filePath: paths?.[0] ?? '' }
  },
})

/** How many dialogs the user has answered: each answer may have cancelled a quit. */
export let answeredDialogs = 0

async function show(kind: ShownDialog['kind'], args: unknown[]) {
  const shown = describe(kind, args)
  const { signal } = args.at(-1) as MessageBoxOptions
  const answer = dialogAnswers.shift() ?? person.ask?.(shown, signal) ?? {}
  const closed = new Promise<Answer>(resolve =>
    signal?.addEventListener('abort', () => resolve({})),
  )
  const given = await makers.duringDialog(() => Promise.race([answer, closed]))
  answeredDialogs++
  return given
}

/** As in Electron, nothing else runs in the main process until the user has answered. */
function showSync(args: unknown[]): Answer {
  const shown = describe('message', args)
  if (dialogAnswers[0] instanceof Promise)
    throw gap('a late answer to a message box that stops the client')
  let given: Answer = {}
  void makers.duringDialog(() => {
    given = (dialogAnswers.shift() as Answer | undefined) ?? person.askSync?.(shown) ?? {}
  })
  answeredDialogs++
  return given
}

/** The arguments are the options, with or without a window before them. */
function describe(kind: ShownDialog['kind'], args: unknown[]): ShownDialog {
  const [options, window] = args.toReversed() as [DialogOptions, { id: number } | undefined]
  const { icon: _icon, signal: _signal, ...plain } = options // a test could not receive these two
  const shown = { kind, ...plain, ...(window && { windowId: window.id }) }
  shownDialogs.push(shown)
  return shown
}

function responseOf(options: MessageBoxOptions, button?: string): number {
  const { cancelId, defaultId, message, detail = '' } = options
  const buttons = options.buttons?.length ? options.buttons : ['OK']
  const response = button === undefined ? (cancelId ?? defaultId ?? 0) : buttons.indexOf(button)
  if (response < 0) throw new Error(`The message box has no button "${button}": ${buttons}`)
  console.log(`[dialog] ${message}\n${detail} -> ${buttons[response]}`)
  return response
}
