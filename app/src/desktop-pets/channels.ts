/** The messages between the workspace pages and the desktop pet. */
import { push, request } from '../lib/messages'
import type { DesktopPetState, PetState } from './records'

export const CHANNEL = request<{ method: string; value: unknown }, unknown>('desktop-pets:invoke')
export const CHANGED = push<PetState>('desktop-pets:changed')
/** Sent when the revision has changed. Quick chat's work window gets the larger `PetState` on it. */
export const SETTINGS_CHANGED = push<DesktopPetState>('DesktopPetStateChanged')
