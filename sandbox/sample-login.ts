/** The sample user's login: for a client in devshell that is to start signed in, and as the service renews it. */
import { randomUUID } from 'node:crypto'
import deployment from '../app/deployment.json' with { type: 'json' }
import type { Question } from './routes.ts'

const YEAR_SECONDS = 365 * 24 * 3600

/** The same cookies that the login form sets. */
export function signedInEnvironment(login = { Q: 'sample-Q', T: 'sample-T' }) {
  const cookies = Object.entries(login).map(([name, value]) => ({
    name,
    value,
    domain: `.${deployment.webDomain}`,
    path: '/',
    secure: true,
    httpOnly: true,
    expires: Date.now() / 1000 + YEAR_SECONDS,
  }))
  return { DEVSHELL_COOKIES: JSON.stringify(cookies) }
}

/** The Set-Cookie lines that give the account of the request a new proof. */
export function renewLogin({ headers: { cookie = '' } }: Pick<Question, 'headers'>): string[] {
  const [, Q, T] = ['', 'Q', 'T'].map(name => RegExp(`\\b${name}=([^;]*)`).exec(cookie)?.[1] ?? '')
  const place = `Domain=${deployment.webDomain}; Path=/; Secure; HttpOnly`
  return [
    `Q=${Q}; ${place}`,
    `T=${T!.replace(/\.renewed.*/, '')}.renewed-${randomUUID()}; ${place}`,
  ]
}
