/** What a workspace page hands the floating ball, for tests. */
import type { FloatingBallContext, ImportAction } from '../records'

/**
 * The overrides come last and are loosely typed, so a test can also pass invalid values or unknown
 * keys.
 */
export const sampleAction = (actionKey: string, fields: object = {}): ImportAction => ({
  actionKey,
  autoSend: false,
  query: '',
  model: '',
  experienceMode: 'quick_answer',
  windowMode: 'small',
  mode: 'standard',
  effortLevel: 'low',
  ...fields,
})

/**
 * Leaves out importActions and channelDefaultPet, which validContext treats as optional.
 */
export const sampleContext = (fields: object = {}): FloatingBallContext => ({
  userId: 'ann',
  cloudAvailable: true,
  defaultEnabled: true,
  defaultScreenshotPrompt: true,
  ...fields,
})
