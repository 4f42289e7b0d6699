/** Runs in the bridge script: hands each shared card to the page once, and acknowledges it when the page has placed it. */
import { createDeliveryInbox } from '../../lib/delivery-inbox'
import { type Fields, fieldsOf, textOf } from '../../lib/values'
import { type PagePort, SHARE_OPEN, type ShareOpenMessage } from '../delivery/channels'
import { normalizeShareOpenPayload, SHARE_ID_PATTERN } from './share-card'

const RETRY_INTERVAL_MS = 250
const MAX_DELIVERY_ID_LENGTH = 160

export interface ShareOpenReceiverOptions {
  port: PagePort
  /** Not asked for before a card has arrived. */
  getDelivery: () => { isReady(): boolean; deliver(card: ShareOpenMessage): Promise<void> }
}

/** The receiver lives as long as its document. */
export function installDesktopShareOpenPageBridge({ port, getDelivery }: ShareOpenReceiverOptions) {
  const acknowledge = (deliveryId: string) => port.tell(SHARE_OPEN.completed, { deliveryId })
  const report = (stage: string, deliveryId = '', error = '') =>
    port.tell(SHARE_OPEN.diagnostic, { stage, deliveryId, error })
  const take = createDeliveryInbox<ShareOpenMessage>({
    acknowledge,
    offer,
    onReceived: ({ deliveryId }) => report('received', deliveryId),
    retryIntervalMs: RETRY_INTERVAL_MS,
  })

  port.subscribe(SHARE_OPEN.deliver, message => {
    const deliveryId = textOf(fieldsOf(message).deliveryId).trim()
    const card = normalizeDelivery(fieldsOf(message), deliveryId)
    if (card) return take(card)
    report('invalid-payload', deliveryId, 'INVALID_PAYLOAD')
    if (deliveryId) acknowledge(deliveryId) // or it would be sent for ever
  })
  report('installed')

  async function offer(card: ShareOpenMessage, complete: () => void): Promise<undefined> {
    if (!getDelivery().isReady()) return
    report('callback-start', card.deliveryId)
    try {
      await getDelivery().deliver(card)
    } catch {
      return void report('callback-failed', card.deliveryId, 'CALLBACK_REJECTED')
    }
    complete()
    report('callback-finished', card.deliveryId)
  }
}

function normalizeDelivery(message: Fields, deliveryId: string): ShareOpenMessage | undefined {
  if (!deliveryId || deliveryId.length > MAX_DELIVERY_ID_LENGTH) return
  if (!SHARE_ID_PATTERN.test(textOf(message.shareId))) return
  try {
    return { ...normalizeShareOpenPayload(message), deliveryId }
  } catch {
    return // the caller reports it
  }
}
