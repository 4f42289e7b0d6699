const LOOPBACK_HOSTS = ['127.0.0.1', 'localhost', '::1', '[::1]']

/** Whether the host names this computer. An IPv6 host has brackets in a URL, and none where a socket is opened. */
export function isLoopbackHost(host: string): boolean {
  return LOOPBACK_HOSTS.includes(host)
}

/** An address as it may leave the computer: its query can hold signatures, ids and what the user typed. */
export function withoutQuery(url: string): string {
  return url.replace(/[?#].*/s, '')
}
