/** A display's UUID is its id here. */
import { ownedPointerTo } from '../objects.ts'

export const CGDisplayCreateUUIDFromDisplayID = (displayId: number) => ownedPointerTo(displayId)
