/** Each display shows one Space, which has the display's id. */
import { objectAt } from '../objects.ts'

const [USER_SPACE, FULLSCREEN_SPACE] = [0, 4]

/** For tests: the ids of the displays that show a fullscreen Space. */
export const fullscreenSpaces = new Set<number>()

export const CGSMainConnectionID = () => 1
export const CGSManagedDisplayGetCurrentSpace = (_connection: number, uuid: number) =>
  objectAt<number>(uuid)
export const CGSSpaceGetType = (_connection: number, space: number) =>
  fullscreenSpaces.has(space) ? FULLSCREEN_SPACE : USER_SPACE
