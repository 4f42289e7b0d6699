/** How the telemetry services are asked: without cookies, past the client's own request interception. */
import { type Fetch, request, type TimedRequest } from '../../lib/timed-request'

export function telemetryRequest<T>(
  fetch: Fetch,
  url: string,
  options: TimedRequest,
  read: (response: Response) => T | Promise<T>,
): Promise<T> {
  const anonymous = { credentials: 'omit', bypassCustomProtocolHandlers: true } as const
  return request(fetch, url, { ...anonymous, ...options }, read)
}
