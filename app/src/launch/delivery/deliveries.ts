/** Takes the content that launches bring, keeps it for the page, and hears what the page has made of it. */
import type { BrowserWindow, MessageBoxOptions } from 'electron'
import { isAllowedUrl } from '../../bridge/trusted-hosts'
import { codedError } from '../../lib/coded-error'
import { logToken } from '../../lib/log-token'
import type { MessageHandlers, Sender } from '../../lib/message-handlers'
import { onAppeared } from '../../window/appearance'
import {
  DIRECT_FILE_ATTACH_ACTION_KEY,
  type FileAttachPayload,
  MAX_FILE_ATTACH_PATHS,
} from '../file-attach/payload'
import type { Intent } from '../intent'
import type { ShareOpenIntent } from '../share-open/share-link'
import type { SystemShareResult } from '../system-share/system-share-intent'
import {
  type DeliveryChannels,
  FILE_ATTACH,
  FILE_UNAVAILABLE,
  type FileAttachContent,
  SHARE_OPEN,
} from './channels'
import { createFileAttachDeliveryQueue, createShareOpenDeliveryQueue } from './queues'
import type { Target } from './window-queue'

const ERROR_BOX = { type: 'error', buttons: ['知道了'] } satisfies Partial<MessageBoxOptions>
const SHARE_FAILURE = { ...ERROR_BOX, title: '转发失败', message: '转发失败，请重新转发。' }
/** The same for a card that crashes the page: it was sent a while ago, and doesn't bring the client forward. */
const CARD_FAILURE = { ...SHARE_FAILURE }
const ACCOUNT_GONE = {
  ...ERROR_BOX,
  title: '内容未送达',
  message: '账号已退出或切换，未送达的文件和转发内容已取消，请重新发送。',
}
const TOO_MANY_FILES = {
  ...ERROR_BOX,
  title: '文件过多',
  message: `一次最多发送 ${MAX_FILE_ATTACH_PATHS} 个文件，请分几次发送。`,
}
const FILE_FAILURE = {
  ...ERROR_BOX,
  title: '附件接收失败',
  message: '无法读取分享的附件，请重新分享。',
}

export interface DeliveriesOptions {
  /** Asks for the main window, and brings it forward if there is one yet. */
  showMainWindow: () => void
  /** Takes the focus from other applications. */
  activate: () => void
  /** Not waited for. */
  showMessageBox: (window: BrowserWindow, box: MessageBoxOptions) => void
}

export function createDeliveries({ showMainWindow, activate, showMessageBox }: DeliveriesOptions) {
  const fileAttach = createFileAttachDeliveryQueue(giveUp('file-attach', showFileFailure))
  const shareOpen = createShareOpenDeliveryQueue(giveUp('share-open', () => tell(CARD_FAILURE)))
  const queues: { dropUntil(time: number): number }[] = [fileAttach, shareOpen]
  let lastMainWindow: BrowserWindow | undefined
  let lastQuickChat: BrowserWindow | undefined
  /** Message boxes that wait for a visible main window. */
  const owed = new Set<MessageBoxOptions>()
  /** When the last account signed out or was replaced. */
  let accountEndedAt = -Infinity
  const mainWindow = () => (lastMainWindow?.isDestroyed() ? undefined : lastMainWindow)

  return {
    fileAttach,
    shareOpen,
    acceptFileAttachIntent,
    showFileFailure,

    /** Returns whether the card was queued. */
    acceptShareOpenIntent(intent: ShareOpenIntent | undefined, source: string): boolean {
      if (!intent) return false
      if (!intent.ok) return reject('share-open', source, intent.error)
      const id = shareOpen.enqueue(intent.payload)
      log('[share-open] queued', { source, id })
      return id !== null
    },

    /** A share that failed counts as handled too: the user is told. */
    acceptSystemShareResult(
      result: SystemShareResult,
      source: string,
      arrivedAt = performance.now(),
    ): boolean {
      if (arrivedAt <= accountEndedAt) {
        tell(ACCOUNT_GONE)
        return true
      }
      if (result.ok && !result.failed)
        return acceptFileAttachIntent(result, source, 'main', arrivedAt)
      if (!result.ok) reject('file-attach', source, result.error)
      showMainWindow()
      tell(SHARE_FAILURE)
      return true
    },

    /** Drops what has arrived until an account left: it was for that account only. */
    dropUntil(endedAt: number) {
      accountEndedAt = endedAt
      const dropped = queues.map(queue => queue.dropUntil(endedAt))
      if (dropped.some(count => count > 0)) tell(ACCOUNT_GONE)
    },
    /** Another way to the page, whose content belongs to an account in the same manner. */
    dropTogetherWith: (queue: (typeof queues)[number]) => void queues.push(queue),
    tellOfDropped: () => tell(ACCOUNT_GONE),

    /** Documents that the system opened with the client, and that no viewer takes, become attachments. */
    onAttachmentsOpened(
      paths: string[],
      contexts: { fileOpenId: string }[],
      arrivedAt = performance.now(),
    ) {
      if (arrivedAt <= accountEndedAt) return tell(ACCOUNT_GONE)
      for (let start = 0; start < paths.length; start += MAX_FILE_ATTACH_PATHS) {
        const end = start + MAX_FILE_ATTACH_PATHS
        const payload: FileAttachContent = {
          paths: paths.slice(start, end),
          source: 'system-file-open',
          systemFileOpen: contexts.slice(start, end),
          actionKey: DIRECT_FILE_ATTACH_ACTION_KEY,
          query: '',
          autoSend: false,
        }
        if (!acceptFileAttachIntent({ ok: true, payload }, 'document-open', 'main', arrivedAt))
          throw codedError(FILE_UNAVAILABLE)
      }
    },

    holdFor(work: Promise<unknown>) {
      void fileAttach.holdFor(work)
      void shareOpen.holdFor(work)
    },

    attachMainWindow(window: BrowserWindow) {
      lastMainWindow = window
      onAppeared(window, showOwed)
      showOwed()
      shareOpen.attachWindow(window)
      fileAttach.attachWindow(window)
    },

    /** Quick chat gets the files that are meant for it. */
    attachQuickChat(window: BrowserWindow) {
      lastQuickChat = window
      fileAttach.attachWindow(window, 'small')
    },

    /** Call it once no reload of the start-up can follow any more. */
    settleProvisionalAcknowledgements() {
      shareOpen.settleProvisionalAcknowledgements()
      fileAttach.settleProvisionalAcknowledgements()
    },

    /** Returns how to stop listening, as `listenForFileAttach` does. */
    listenForShareOpen: (handlers: MessageHandlers) =>
      listenToReceiver(handlers, 'share-open', SHARE_OPEN, {
        isReceiver: ({ contents }) => contents === mainWindow()?.webContents,
        onReceived: shareOpen.onReceived,
        onAcknowledged(id) {
          if (shareOpen.acknowledge(id)) log('[share-open] completed', { id })
        },
      }),

    listenForFileAttach: (handlers: MessageHandlers) =>
      listenToReceiver(handlers, 'file-attach', FILE_ATTACH, {
        isReceiver: ({ contents, url }) =>
          fileAttach.isDeliverySender(contents) && isAllowedUrl(url),
        onReceived: fileAttach.onReceived,
        onAcknowledged(id, error) {
          const failed = error === FILE_UNAVAILABLE
          if (!fileAttach.acknowledge(id, { failed })) return
          log(`[file-attach] ${failed ? 'failed' : 'completed'}`, { id })
          if (failed) showFileFailure()
        },
      }),
  }

  function giveUp(name: string, tellUser: () => void) {
    return (id: string) => {
      log(`[${name}] given up`, { id, error: 'PAGE_CRASHED' })
      tellUser()
    }
  }

  /** Returns whether the launch was taken. */
  function acceptFileAttachIntent(
    intent: Intent<{ payload: FileAttachContent }> | undefined,
    source: string,
    target: Target = 'main',
    arrivedAt?: number,
  ): boolean {
    if (!intent) return false
    if (!intent.ok) {
      if (intent.hasTooManyFiles) tell(TOO_MANY_FILES)
      return reject('file-attach', source, intent.error)
    }
    const { payload } = intent
    if (isActivationOnly(payload)) {
      log('[file-attach] activation-only', { source })
      return true
    }
    const id = fileAttach.enqueue(payload, target, arrivedAt)
    const { paths, actionKey } = payload
    log('[file-attach] queued', { source, id, files: paths.length, actionKey })
    return id !== null
  }

  /** Quick chat may have got the file while the main window is hidden. */
  function showFileFailure() {
    const isOnlyQuickChatInSight = !isInSight(lastMainWindow) && isInSight(lastQuickChat)
    if (isOnlyQuickChatInSight) showMessageBox(lastQuickChat!, FILE_FAILURE)
    else tell(FILE_FAILURE)
  }

  function tell(box: MessageBoxOptions) {
    owed.add(box)
    showOwed()
  }

  /** A box on a window that is still hidden would not be seen. */
  function showOwed() {
    const window = lastMainWindow
    if (!owed.size || !isInSight(window)) return
    const boxes = [...owed]
    owed.clear() // first, since activating the window shows it, and this is called again at once
    if (boxes.includes(SHARE_FAILURE)) activate() // the user has just sent it from another program
    for (const box of boxes) showMessageBox(window, box)
  }
}

function isInSight(window: BrowserWindow | undefined): window is BrowserWindow {
  return !!window && !window.isDestroyed() && window.isVisible()
}

interface ReceiverRules {
  isReceiver: (sender: Sender) => boolean
  onReceived: (id: unknown) => void
  onAcknowledged: (id: unknown, error: unknown) => void
}

function listenToReceiver(
  handlers: MessageHandlers,
  name: string,
  { completed, diagnostic }: Omit<DeliveryChannels<unknown>, 'deliver'>,
  { isReceiver, onReceived, onAcknowledged }: ReceiverRules,
) {
  const stops = [
    handlers.listen(
      completed,
      sender => ({ isAccepted: isReceiver(sender) }), // a refusal is logged with its id
      ({ deliveryId: id, error }, { isAccepted }) => {
        if (isAccepted) onAcknowledged(id, error)
        else log(`[${name}] ACK rejected`, { id, error: 'INVALID_SENDER' })
      },
    ),
    handlers.listen(
      diagnostic,
      sender => (isReceiver(sender) ? sender : null),
      ({ stage, deliveryId: id, error }) => {
        if (stage === 'received') onReceived(id)
        log(`[${name}]`, { stage: stage || 'unknown', id, error })
      },
    ),
  ]
  return () => {
    for (const stop of stops) stop()
  }
}

/** Whether the launch has nothing to attach, and only brings the client forward. */
function isActivationOnly({ actionKey, query, paths, skills }: FileAttachPayload): boolean {
  const isEmpty = !query?.trim() && !paths.length && !skills?.length
  return actionKey === DIRECT_FILE_ATTACH_ACTION_KEY && isEmpty
}

function reject(name: string, source: string, error: string): false {
  log(`[${name}] rejected`, { source, error })
  return false
}

function log(event: string, fields: Record<string, unknown>) {
  const pairs = Object.entries(fields).map(([name, value]) => `${name}=${logToken(value)}`)
  console.log([event, ...pairs].join(' '))
}
