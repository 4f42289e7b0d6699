import type { Request } from 'electron'
import { expect, test, vi } from 'vitest'
import { deployment } from '../foundation/deployment'
import { applyDevCertBypass } from './dev-certificates'

const { webDomain } = deployment()
const FAILED = 'net::ERR_CERT_COMMON_NAME_INVALID'

test.each([
  [`a.${webDomain}`, FAILED, 0],
  ['127.0.0.1', FAILED, 0],
  [`a.${webDomain}`, 'net::OK', -3],
  [webDomain, FAILED, -3],
  [`evil${webDomain}`, FAILED, -3],
])('%s with %s gets the verdict %d', (hostname, verificationResult, verdict) => {
  const [log, decide] = [vi.fn(), vi.fn()]
  applyDevCertBypass(
    {
      setCertificateVerifyProc: verify =>
        verify?.({ hostname, verificationResult } as Request, decide),
    },
    { isPackaged: false, sls: { log }, extraHosts: ['127.0.0.1'] },
  )
  expect(decide.mock.calls).toEqual([[verdict]])
  expect(log.mock.calls.flat()).toEqual(
    verdict ? [] : [{ action: 'dev_cert_bypass', attr: hostname, ext: FAILED }],
  )
})
