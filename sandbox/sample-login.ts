/** The sample user's login, for a client in devshell that is to start signed in. */
import deployment from '../app/deployment.json' with { type: 'json' }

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
