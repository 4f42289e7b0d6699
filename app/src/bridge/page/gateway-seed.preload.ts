/** Stores the gateway that the frame's address names, when that is one of the client's own. */
import { namesOwnGateway, seedGatewayUrl } from './gateway-seed'

export function seedOwnGateway() {
  const { search, hash } = location
  try {
    if (namesOwnGateway(search, hash)) seedGatewayUrl(search, hash, localStorage)
  } catch {
    // No storage, or unreadable settings: the page then asks the user.
  }
}
