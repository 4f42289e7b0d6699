/** Reaches the page's `onDesktopShareOpen`. It crosses into the page's own world as text, so it uses nothing from outside. */

export function createMainWorldShareDelivery() {
  const page = window as { onDesktopShareOpen?: (card: object) => unknown }
  return {
    isReady: () => typeof page.onDesktopShareOpen === 'function',

    /** What the callback returns stays here: it need not be anything that can cross. */
    async deliver(card: object) {
      await page.onDesktopShareOpen!(card)
    },
  }
}
