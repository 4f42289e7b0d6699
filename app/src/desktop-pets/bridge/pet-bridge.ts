/** Answers the workspace pages' one channel to the desktop pet, and hands each method to the controller. */
import fs from 'node:fs'
import type { BrowserWindow, Dialog, OpenDialogOptions } from 'electron'
import { refusal } from '../../floating-ball/records'
import { codedError, publicErrorCode } from '../../lib/coded-error'
import { type MessageHandlers, type Sender, senderIf } from '../../lib/message-handlers'
import { fieldsOf, isRecord, textOf } from '../../lib/values'
import { CHANNEL } from '../channels'
import { MAX_ARCHIVE } from '../package/limits'
import { writeError } from '../replies'
import { createStatusPublishers } from '../status/publishers'
import type { PetOperations } from './pet-operations'

const PERMISSION_DENIED = refusal('PERMISSION_DENIED')
const STALE = refusal('STALE')
/**
 * Decides which error codes a page may see from the older methods: 2 to 50 capitals or
 * underscores. ENOENT passes, while E2BIG fails on its digit and is answered as UNAVAILABLE.
 */
const RESULT_CODE = /^[A-Z_]{2,50}$/
const IMPORT_DIALOG: OpenDialogOptions = {
  properties: ['openFile'],
  filters: [{ name: 'Orvo Pet', extensions: ['zip'] }],
}

export interface PetBridgeOptions {
  handlers: Pick<MessageHandlers, 'answer'>
  controller: PetOperations
  isAllowedSender(sender: Sender): boolean
  /**
   * Asked only through the callback that publishStatus hands on, whereas isAllowedSender guards
   * every message before dispatch.
   */
  isFocusedSender(sender: Sender): boolean
  dialog: Pick<Dialog, 'showOpenDialog'>
  /** The window that owns the import dialog. */
  getWindow(): BrowserWindow | null | undefined
}

/**
 * The value is whatever the page sent. A method may return its result or a promise of it, since
 * dispatch awaits both.
 */
type Methods = Record<string, (value: unknown, sender: Sender) => unknown>

export type PetBridge = ReturnType<typeof registerPetBridge>

export function registerPetBridge(options: PetBridgeOptions) {
  const { handlers, controller, isAllowedSender, isFocusedSender, dialog, getWindow } = options
  const publishers = createStatusPublishers(controller)
  // Read afresh at each use, because the account can change during any await.
  const epoch = () => controller.getDesktopPetState().contextEpoch
  const settings = settingsMethods(controller)
  // The settings names begin with a capital and the older ones with a small letter, so neither
  // group can overwrite the other. dispatch relies on this when it picks the form of a failure by
  // name.
  const methods: Methods = {
    ...settings,
    getState: () => ({ ok: true, value: controller.getPetState() }),
    list: () => controller.listPets(),
    select: petId => controller.selectPet(petId),
    collapse: collapsed => controller.setPetCollapsed(collapsed),
    restoreBall: value => controller.restoreBall(fieldsOf(value)),
    preview: bytes => controller.previewPet(packageBytes(bytes)),
    install: bytes => controller.installPet(packageBytes(bytes)),
    import: importFile,
    deleteTasks,
    status: publishStatus,
  }
  const stop = handlers.answer(CHANNEL, senderIf(isAllowedSender), PERMISSION_DENIED, dispatch)
  const { reset, releaseSender, releaseFrame, publishExternal } = publishers

  return {
    reset,
    releaseSender,
    releaseFrame,
    publishExternal,
    dispose() {
      stop()
      reset()
    },
  }

  async function dispatch(request: unknown, sender: Sender) {
    if (!isRecord(request)) return PERMISSION_DENIED
    const method = textOf(request.method)
    // An own-property check is needed, as a plain lookup would also find inherited names such as
    // "constructor".
    if (!Object.hasOwn(methods, method)) return refusal('INVALID_ARGUMENT')
    try {
      // Without the await, a rejected promise would leave the function past the catch, and the
      // page would get no coded reply.
      return await methods[method]!(request.value, sender)
    } catch (error) {
      const code = publicErrorCode(error, '')
      // The same error takes two forms: ENOENT becomes NOT_AVAILABLE in a settings reply for
      // SelectDesktopPet, and stays ENOENT in the result record for select.
      if (Object.hasOwn(settings, method)) return writeError(code)
      return refusal(RESULT_CODE.test(code) ? code : 'UNAVAILABLE')
    }
  }

  function publishStatus(value: unknown, sender: Sender) {
    const { contextEpoch } = fieldsOf(value)
    // A report may leave the epoch out, but one that names it must match exactly. deleteTasks is
    // stricter and refuses a missing epoch as well.
    if (contextEpoch !== undefined && contextEpoch !== epoch()) return STALE
    const { contents, processId, routingId } = sender
    // These three ids together identify a frame; releaseFrame takes the same three to drop its
    // report.
    const frame = { contentsId: contents.id, processId, routingId }
    return publishers.publishFromFrame(frame, value, () => isFocusedSender(sender))
  }

  async function deleteTasks(value: unknown) {
    const request = fieldsOf(value)
    if (request.contextEpoch !== epoch()) return STALE
    const result = await controller.deletePetTasks(request)
    // Deleting may have taken a while, so the epoch is compared again. Republishing merges the
    // frames' reports anew, which brings back tasks that had been left out for lack of room.
    if (result.ok && request.contextEpoch === epoch()) publishers.republish()
    return result
  }

  /** The file was picked for the account that opened the dialog, and for no other. */
  async function importFile(value: unknown) {
    const startEpoch = epoch()
    const window = getWindow()
    // With a window the dialog is attached to it as its parent; without one it opens on its own.
    const { canceled, filePaths } = await (window
      ? dialog.showOpenDialog(window, IMPORT_DIALOG)
      : dialog.showOpenDialog(IMPORT_DIALOG))
    if (canceled || !filePaths[0]) return refusal('CANCELLED')
    // The dialog can stay open for long, so the account is checked before the file is touched, and
    // once more after the read. Nothing is awaited between that second check and the call of
    // installPet.
    if (epoch() !== startEpoch) return STALE
    const bytes = await readPackageFile(filePaths[0])
    if (epoch() !== startEpoch) return STALE
    const { expectedRevision } = fieldsOf(value)
    return controller.installPet(bytes, { legacy: true, expectedRevision })
  }
}

/** These fail with a settings reply; the older methods fail with a result record. */
function settingsMethods(controller: PetOperations): Methods {
  return {
    GetDesktopPetSettingsCapability: () => controller.getDesktopPetSettingsCapability(),
    GetDesktopPetState: () => controller.getDesktopPetState(),
    ListAllDesktopPets: value => controller.listAllDesktopPets(fieldsOf(value)),
    GetDesktopPetPreview: value => controller.getDesktopPetPreview(fieldsOf(value)),
    ListDesktopPets: () => controller.listDesktopPets('user'),
    ListPresetDesktopPets: () => controller.listDesktopPets('preset'),
    SetDesktopPetVisible: value => controller.setDesktopPetVisible(fieldsOf(value)),
    SetDesktopPetSize: value => controller.setDesktopPetSize(fieldsOf(value)),
    SelectDesktopPet: value => controller.selectDesktopPet(fieldsOf(value)),
    RegisterUserDesktopPet: value => controller.registerUserDesktopPet(fieldsOf(value)),

    InstallPresetDesktopPet(value) {
      const request = fieldsOf(value)
      return controller.installPresetDesktopPet(packageBytes(request.bytes), request)
    },

    ApplyChannelDefaultDesktopPet(value) {
      const request = fieldsOf(value)
      const bytes = packageBytes(request.bytes)
      // packageBytes lets an array of length 0 through, so the empty package is turned down here,
      // before the controller is asked.
      if (bytes.length === 0) return writeError('ASSET_LOAD_FAILED')
      return controller.applyChannelDefaultDesktopPet(bytes, request)
    },
  }
}

/** The bytes were copied on their way from the page, so it can't change them any more. */
function packageBytes(bytes: unknown): Buffer {
  // A value of another type, such as the plain array [80, 75], gets the same code as an oversized
  // package. Exactly MAX_ARCHIVE bytes are still accepted.
  if (!(bytes instanceof Uint8Array) || bytes.length > MAX_ARCHIVE) {
    throw codedError('PACKAGE_TOO_LARGE')
  }
  // This makes a view of the same memory, not a second copy. Offset and length must be passed,
  // because the array may cover only part of its buffer: 10 bytes at offset 4 of 100 would
  // otherwise become all 100.
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length)
}

/**
 * Size and content are read through one open handle, so both belong to the same file even if the
 * path is replaced meanwhile. A folder fails with the same code as a file that is too large.
 */
async function readPackageFile(filePath: string): Promise<Buffer> {
  const file = await fs.promises.open(filePath)
  try {
    const status = await file.stat()
    if (!status.isFile() || status.size > MAX_ARCHIVE) throw codedError('PACKAGE_TOO_LARGE')
    // The await keeps the handle open until the read has ended; without it, the finally block
    // would start closing first.
    return await file.readFile()
  } finally {
    await file.close()
  }
}
