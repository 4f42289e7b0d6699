/** What Chromium lets a film do. A film is foreign code: it reaches its own files and nothing else. */

const policyWith = (script: string) =>
  [
    "default-src 'self' data: blob:",
    `script-src ${script}`,
    'worker-src blob:',
    "style-src 'self' data: 'unsafe-inline'",
    "frame-src 'none'",
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
  ].join('; ')

/** The export's page has a browser of its own. */
export const EXPORT_POLICY = policyWith("'self'")

/**
 * A preview shares its browser with other pages. The sandbox leaves it no cookies, no storage, and no way into the frames
 * that it makes. Its one script, named by its full address, begins by taking peer-to-peer connections away. No other file
 * of the film may run any as a page of its own: it would lack that guard. Safari doesn't count the film's own files as
 * `'self'` in a sandbox, so they are named.
 */
export const previewPolicy = (address: string, isPage: boolean) =>
  `${policyWith(isPage ? `${address}preview.js` : "'none'")}; connect-src 'self' data: blob: ${address}; sandbox allow-scripts`
