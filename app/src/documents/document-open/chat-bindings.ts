/** For each account: which chat a document belongs to, and the one message that waits for a login to finish. */
import type { WebContents } from 'electron'
import { type Fields, isRecord } from '../../lib/values'
import type { DocumentEntries, Owner } from './entries'

const MAX_MESSAGE_LENGTH = 32_768
const MAX_CONTINUATION_FILES = 100
/**
 * Compared with the length of the JSON text, which counts UTF-16 units and not bytes.
 */
const MAX_CONTINUATION_LENGTH = 256 * 1024

/**
 * `owned` decides whether a file id belongs to the asking owner; ids from the page are used only
 * after it has agreed.
 */
export function createChatBindings(owned: DocumentEntries['owned']) {
  // By scope, then by file id. Binding a file again replaces its chat.
  const associations = new Map<string, Map<string, { sessionId: string; sessionKey: string }>>()
  // One for each scope: saving another replaces the one that waits.
  const continuations = new Map<string, { contents: WebContents; intent: Fields }>()

  return {
    associationsOf: (scope: string) => Object.fromEntries(associations.get(scope) ?? []),

    bind({ fileIds, sessionId, sessionKey }: Fields, owner: Owner, scope: string): boolean {
      if (!isShortText(sessionId, 128) || !isShortText(sessionKey, 256)) return false
      if (!Array.isArray(fileIds) || !fileIds.length) return false
      // Checked for the whole list before anything is stored, so one foreign file leaves all
      // bindings as they were.
      if (!fileIds.every(fileId => owned(fileId, owner))) return false
      const bound = associations.get(scope) ?? new Map()
      for (const fileId of fileIds) bound.set(fileId, { sessionId, sessionKey })
      associations.set(scope, bound)
      return true
    },

    // Refuses with false, and then keeps what was saved before. The intent must be complete and
    // its files already bound to its chat by bind().
    saveLoginContinuation(intent: unknown, owner: Owner, scope: string): boolean {
      if (!isRecord(intent) || !isComplete(intent) || !namesOwnFiles(intent, owner, scope))
        return false
      const text = JSON.stringify(intent)
      if (text.length > MAX_CONTINUATION_LENGTH) return false
      // Parsing the text stores a separate copy that holds just what JSON can carry, so later
      // changes to the caller's object do not reach it.
      continuations.set(scope, { contents: owner.contents, intent: JSON.parse(text) })
      return true
    },

    /** The main window's contents outlive the login's redirects, so the page that saved it can take it back. */
    consumeLoginContinuation(owner: Owner, scope: string, requestId?: unknown): Fields | undefined {
      const saved = continuations.get(scope)
      // Also ends here when nothing is saved. Another window's contents cannot take the message,
      // and it stays for the one that saved it.
      if (saved?.contents !== owner.contents) return
      // Without a requestId whatever waits is handed out; a different one leaves it in place.
      if (requestId && requestId !== saved.intent.requestId) return
      // Removed before it is returned, so a second call gets nothing and the message is not sent
      // twice.
      continuations.delete(scope)
      return saved.intent
    },

    dispose() {
      associations.clear()
      continuations.clear()
    },
  }

  function namesOwnFiles(intent: Fields, owner: Owner, scope: string): boolean {
    const { fileIds, activeFileId, guideFileId, sessionId, sessionKey } = intent
    if (!Array.isArray(fileIds) || fileIds.length > MAX_CONTINUATION_FILES) return false
    if (guideFileId && !fileIds.includes(guideFileId)) return false
    // The active file is tested even if it is missing from fileIds. With files a and b bound to
    // different chats the intent is refused, since both must match its sessionId and sessionKey.
    return [...fileIds, activeFileId].every(fileId => {
      const chat = owned(fileId, owner) && associations.get(scope)?.get(fileId)
      return chat && chat.sessionId === sessionId && chat.sessionKey === sessionKey
    })
  }
}

function isComplete({ requestId, message, attachments, options }: Fields): boolean {
  // A message of blanks passes the length check, so it is trimmed to see whether anything is left.
  const hasMessage = isShortText(message, MAX_MESSAGE_LENGTH) && message.trim() !== ''
  return (
    hasMessage && isShortText(requestId, 128) && Array.isArray(attachments) && isRecord(options)
  )
}

/**
 * The empty string is refused too, so a caller needs no separate test for a missing value.
 */
export function isShortText(value: unknown, maxLength: number): value is string {
  return typeof value === 'string' && value.length > 0 && value.length <= maxLength
}
