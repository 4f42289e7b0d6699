/** Chromium has `crypto.randomUUID` on secure pages only, and Node.js's module takes milliseconds to load. */
export function randomUuid(): string {
  return crypto.randomUUID?.() ?? require('node:crypto').randomUUID()
}
