/** The key that stands for the current login wherever the client keeps something for one account. */
import { hasLogin, isLoginCookieName } from '../../foundation/login-cookie-names'
import { sha256 } from '../../lib/sha256'
import { fieldsOf, textOf } from '../../lib/values'

/** The empty text unless both login cookies are there. The order of the cookies does not matter. */
export function hashAuthCookieContext(cookies: unknown): string {
  const records = (Array.isArray(cookies) ? cookies : [])
    .map(fieldsOf)
    .map(({ name, domain, path, value }) => ({
      name: textOf(name),
      domain: textOf(domain),
      path: textOf(path),
      value: textOf(value),
    }))
    .filter(({ name, value }) => value && isLoginCookieName(name))
  if (!hasLogin(records)) return ''
  records.sort((one, other) => JSON.stringify(one).localeCompare(JSON.stringify(other)))
  return sha256(JSON.stringify(records))
}

/** The empty text while the device has no identity. */
export function hashIdentitySource(source: unknown): string {
  return textOf(source) && sha256(textOf(source))
}
