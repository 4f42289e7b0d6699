/**
 * The two cookies that are the user's login. Others know them by these names: the service that sets them, the
 * workspace's pages, the core, which gets them in a `Cookie` header, and programs that hand a login over. So a name
 * changes only together with all of these. Here the fields of `LoginPair` then follow, which the compiler points out.
 */

/** Names the account: its value holds the user's id. */
export const ACCOUNT_COOKIE = 'Q'
/** Proves the login, and so is hidden from pages (HttpOnly). */
export const PROOF_COOKIE = 'T'

export const LOGIN_COOKIES = [ACCOUNT_COOKIE, PROOF_COOKIE] as const
export type LoginCookieName = (typeof LOGIN_COOKIES)[number]

/** The values of one login's cookies. */
export type LoginPair = Record<LoginCookieName, string>

export function isLoginCookieName(name: string): name is LoginCookieName {
  return name === ACCOUNT_COOKIE || name === PROOF_COOKIE
}

/** Whether both cookies are among these. One alone is no login. */
export function hasLogin(cookies: readonly { name: string }[]): boolean {
  return LOGIN_COOKIES.every(name => cookies.some(cookie => cookie.name === name))
}

export function loginCookieHeader(login: LoginPair): string {
  return LOGIN_COOKIES.map(name => `${name}=${login[name]}`).join('; ')
}
