/** Reads which window a launch asks for, and the options of an image handoff. */
import { optionValues } from '../lib/command-line'
import { LAUNCH_INTENTS, OPTIONS } from './options'

const WINDOWS = new Map<unknown, ClientWindow>([
  [LAUNCH_INTENTS.mainWindow, 'big'],
  [LAUNCH_INTENTS.smallWindow, 'small'],
])
const SOURCE_ID = /^[\da-f]{8}-[\da-f]{4}-[1-5][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i

/** The main window, or quick chat. */
export type ClientWindow = 'big' | 'small'

/** A viewer raises the sequence with each launch, so that an overtaken request can be recognised. */
export interface ImageHandoffOrder {
  sourceId: string
  sequence: number
}

/** `fileAttach` describes content, and never overrides the window that was asked for. */
export function parseClientLaunchIntent(argv: readonly string[]): ClientWindow | undefined {
  const intents = optionValues(argv, OPTIONS.launchIntent)
  return WINDOWS.get(intents.findLast(intent => intent !== LAUNCH_INTENTS.fileAttach))
}

export type ImageHandoffLaunch = NonNullable<ReturnType<typeof parseImageHandoffLaunch>>

/** Undefined when the launch neither brings an image nor withdraws one. */
export function parseImageHandoffLaunch(argv: readonly string[]) {
  const request = parseImageHandoffRequest(argv)
  const cancel = parseImageHandoffCancel(argv)
  if (request || cancel) return { request, cancel, order: parseImageHandoffOrder(argv) }
}

function parseImageHandoffRequest(argv: readonly string[]): string | undefined {
  return optionValues(argv, OPTIONS.imageHandoffRequest).at(-1)
}

function parseImageHandoffCancel(argv: readonly string[]): string | undefined {
  return optionValues(argv, OPTIONS.imageHandoffCancel).at(-1)
}

export function parseImageHandoffOrder(argv: readonly string[]): ImageHandoffOrder | undefined {
  const sourceId = optionValues(argv, OPTIONS.imageHandoffSource).at(-1) ?? ''
  const sequence = Number(optionValues(argv, OPTIONS.imageHandoffSequence).at(-1))
  if (SOURCE_ID.test(sourceId) && Number.isSafeInteger(sequence) && sequence >= 1)
    return { sourceId, sequence }
}
