/**
 * The Chromium behind devshell's pages and the frames of films, as Debian's package `chromium-headless-shell` brings it.
 * Its launcher in /usr/bin would stay behind as a process of its own.
 */
export const HEADLESS_SHELL = '/usr/lib/chromium/chromium-headless-shell'
