/** Lets an unpackaged build accept invalid certificates of development hosts. A packaged build accepts none. */
import type { Session } from 'electron'
import { deployment } from '../foundation/deployment'
import type { Sls } from '../foundation/telemetry/sls'
import type { ProxyConfig } from './local-proxy'

const DEV_CERT_BYPASS_SUFFIXES = deployment().devCertificateDomains.map(domain => `.${domain}`)
const VERIFIED = ['', 'success', 'net::OK']
/** The verdicts that Electron's verification procedure takes. */
const TRUST = 0
const DEFER_TO_CHROMIUM = -3

interface DevCertificateOptions {
  isPackaged: boolean
  sls: Pick<Sls, 'log'>
  extraHosts?: readonly string[]
}

/** The session's verification also covers requests of the main process. The event `certificate-error` doesn't. */
export function applyDevCertBypass(
  session: Pick<Session, 'setCertificateVerifyProc'>,
  { isPackaged, sls, extraHosts = [] }: DevCertificateOptions,
): void {
  if (isPackaged) return
  session.setCertificateVerifyProc(({ hostname, verificationResult = '' }, decide) => {
    const isListed = isDevCertificateHost(hostname) || extraHosts.includes(hostname)
    if (!isListed || VERIFIED.includes(verificationResult)) return decide(DEFER_TO_CHROMIUM)
    console.log(`[dev-cert] bypass: ${hostname} (${verificationResult})`)
    sls.log({ action: 'dev_cert_bypass', attr: hostname, ext: verificationResult })
    decide(TRUST)
  })
}

export function isDevCertificateHost(host: string): boolean {
  return DEV_CERT_BYPASS_SUFFIXES.some(suffix => host.endsWith(suffix))
}

export const extraCertificateHosts = ({ enabled, hosts }: ProxyConfig) => (enabled ? hosts : [])
