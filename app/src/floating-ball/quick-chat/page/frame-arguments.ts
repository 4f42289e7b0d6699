/** How the main process tells a quick-chat window's bridge script about the window's frame. Usable on both sides. */

export type FrameStyle = 'native' | 'transparent-compact' | 'transparent'

/** Transparent margins around the visible panel. */
export interface Insets {
  side: number
  top: number
  bottom: number
}

export const EDGES = ['n', 's', 'e', 'w', 'ne', 'nw', 'se', 'sw'] as const
export type Edge = (typeof EDGES)[number]

const INSETS_ARGUMENT = '--floating-ball-entry-insets'
const FRAME_ARGUMENT = '--floating-ball-entry-window-frame'
const EXPERIENCE_ARGUMENT = '--floating-ball-experience'

/**
 * `readFrameArguments` is the counterpart, and both must keep the order side, top, bottom: margins
 * of 8, 4 and 12 become `--floating-ball-entry-insets=8,4,12`.
 */
export function frameArguments(
  { style, insets }: { style: FrameStyle; insets: Insets },
  isWork: boolean,
): string[] {
  return [
    `${INSETS_ARGUMENT}=${insets.side},${insets.top},${insets.bottom}`,
    `${FRAME_ARGUMENT}=${style}`,
    `${EXPERIENCE_ARGUMENT}=${isWork ? 'work' : 'quick_answer'}`,
  ]
}

/**
 * Never throws: an unknown style reads as 'transparent', an unknown experience as 'quick_answer',
 * and unusable insets as undefined.
 */
export function readFrameArguments(argv: string[]) {
  const style = argumentValue(argv, FRAME_ARGUMENT)
  const windowFrame: FrameStyle =
    style === 'native' || style === 'transparent-compact' ? style : 'transparent'
  return {
    windowFrame,
    insets: readInsets(argumentValue(argv, INSETS_ARGUMENT)),
    surface: argumentValue(argv, EXPERIENCE_ARGUMENT) === 'work' ? 'work' : 'quick_answer',
  }
}

/**
 * The equals sign is part of the match, so a longer name with the same beginning isn't mistaken
 * for this one. The first match wins.
 */
export function argumentValue(argv: string[], name: string): string {
  return argv.find(argument => argument.startsWith(`${name}=`))?.slice(name.length + 1) ?? ''
}

function readInsets(text: string): Insets | undefined {
  const numbers = text.split(',').map(Number)
  // Both '8,4' and '8,-1,12' are rejected as a whole, because a partly read margin would put the
  // edges in the wrong place.
  if (numbers.length !== 3 || !numbers.every(inset => Number.isFinite(inset) && inset >= 0)) return
  const [side, top, bottom] = numbers as [number, number, number]
  return { side, top, bottom }
}
