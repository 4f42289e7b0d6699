/** The main process as a receiver sees it. */
import type { PagePort } from './channels'

export function createPagePort() {
  /** Stages and acknowledgements in order, each with its id and error. */
  const told: string[] = []
  let deliver = (_message: unknown) => {}
  const port: PagePort = {
    subscribe(_channel, listener) {
      deliver = listener
    },
    tell(_channel, payload) {
      const { stage = 'ACK', deliveryId, error } = payload as Record<string, string>
      if (stage !== 'installed') told.push([stage, deliveryId, error].filter(Boolean).join(' '))
    },
  }
  return { port, told, send: (message: unknown) => deliver(message) }
}
