/** What the pet bridge needs of the floating ball's controller. Arguments come from pages, unchecked. */
import type { Result } from '../../floating-ball/records'
import type { Fields } from '../../lib/values'
import type { DesktopPet, DesktopPetState, PetState, PetStatus } from '../records'

/** What the page gets, unchanged. */
type Reply = Promise<unknown> | object

/**
 * Methods that return Reply are passed through to the page. The others have exact types because
 * the bridge itself works with their results, such as the epoch.
 */
export interface PetOperations {
  getDesktopPetSettingsCapability(): Reply
  getDesktopPetState(): DesktopPetState
  getPetState(): PetState
  listAllDesktopPets(request: Fields): Reply
  getDesktopPetPreview(request: Fields): Reply
  listDesktopPets(source: DesktopPet['source']): Reply
  setDesktopPetVisible(request: Fields): Reply
  setDesktopPetSize(request: Fields): Reply
  selectDesktopPet(request: Fields): Reply
  installPresetDesktopPet(bytes: Buffer, request: Fields): Reply
  applyChannelDefaultDesktopPet(bytes: Buffer, request: Fields): Reply
  registerUserDesktopPet(pet: Fields): Reply
  listPets(): Reply
  selectPet(petId: unknown): Reply
  setPetCollapsed(collapsed: unknown): Reply
  restoreBall(request: Fields): Reply
  previewPet(bytes: Buffer): Reply
  /**
   * Installing bytes from a page passes no options. Importing a file sets legacy and hands on the
   * page's expectedRevision unchecked.
   */
  installPet(bytes: Buffer, options?: { legacy?: boolean; expectedRevision?: unknown }): Reply
  updatePetStatus(status: PetStatus): Result
  /**
   * The result may come later, so the bridge awaits it and then compares the epoch again.
   */
  deletePetTasks(request: Fields): Result | Promise<Result>
}
