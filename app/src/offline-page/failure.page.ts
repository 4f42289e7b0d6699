/** What the scripts of both failure pages share. */
import type { Outcome } from '../bridge/channels'

/** The page to go back to; empty when this page's address names none. */
export const targetUrl = new URLSearchParams(location.search).get('url') ?? ''

export function find<Kind extends HTMLElement = HTMLElement>(id: string): Kind {
  return document.getElementById(id) as Kind
}

/** A missing page object, a failed call and a refusal are all the same to the user. */
export async function succeeds(ask: () => Promise<Outcome> | undefined): Promise<boolean> {
  try {
    return (await ask())?.succ === true
  } catch {
    return false
  }
}
