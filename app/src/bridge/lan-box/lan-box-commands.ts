/** The page command for the agent boxes on the local network. */
import type { AppCommands } from '../app-commands'
import { makeFramePoster } from './frame-poster'
import type { LanBoxRelay } from './relay'

export function lanBoxCommands(getRelay: () => LanBoxRelay): AppCommands {
  return { TarnPylon: ({ text, sender }) => getRelay().invokePylon(text, makeFramePoster(sender)) }
}
