/**
 * The kinds of trusted page to which some commands and features are restricted. The bridge script and the main process
 * apply the same tests to a frame's address. All of them want https, the default port and no user information.
 */
import { deployment } from '../foundation/deployment'

type Address = string | null | undefined

/** A device's page has the VM id as its first label, after a letter for the kind of device and its environment. */
const DESKTOP_DEVICE = /^[nc][0-9a-f]{32}$/
const CLOUD_DEVICE = /^[pt]?[0-9a-f]{32}$/
const ANY_DEVICE = /^[ptomwlnc]?[0-9a-f]{32}$/

export interface PageOrigin {
  origin: string
  hostname: string
}

export interface DesktopVmOrigin extends PageOrigin {
  vmId: string
}

/** The two sites below which desktop devices have their pages. */
export function vmDomains(): string[] {
  return [deployment().workHost, deployment().secondWorkHost]
}

/** A desktop device's page: the only kind that may work with local files. */
export function parseElecPreviewOrigin(address: Address): DesktopVmOrigin | null {
  const page = devicePage(address, DESKTOP_DEVICE, vmDomains())
  return page && { vmId: page.hostname.slice(1, 33), ...page }
}

export function isExactElecPreviewHost(address: Address): boolean {
  return parseElecPreviewOrigin(address) !== null
}

/** A cloud device's page, whose files are edited as local copies. */
export function parseCloudArtifactOrigin(address: Address): PageOrigin | null {
  return devicePage(address, CLOUD_DEVICE, [deployment().parentPageHost, ...vmDomains()])
}

export function isExactCloudArtifactHost(address: Address): boolean {
  return parseCloudArtifactOrigin(address) !== null
}

/** A desktop device's page on the work site itself. */
export function isDesktopWorkVmUrl(address: Address): boolean {
  return devicePage(address, DESKTOP_DEVICE, [deployment().workHost]) !== null
}

/** The page of any kind of device on the work site itself. */
export function isDesktopAuthWorkVmUrl(address: Address): boolean {
  return devicePage(address, ANY_DEVICE, [deployment().workHost]) !== null
}

/** The site that carries login and device binding. Only the origin counts here. */
export function isDesktopBootstrapEntryUrl(address: Address): boolean {
  return URL.parse(address ?? '')?.origin === `https://${deployment().bootstrapEntryHost}`
}

export function isDocumentBrowserEntryOrigin(address: Address): boolean {
  return plainHttpsUrl(address)?.hostname === deployment().bootstrapEntryHost
}

/** The entry site's page that shows documents before a device exists. */
export function isDocumentBrowserEntryUrl(address: Address): boolean {
  return isDocumentBrowserEntryOrigin(address) && plainHttpsUrl(address)?.pathname === '/chat'
}

/** A page that may receive the documents and images which the user opens with the client. */
export function isDocumentOrigin(address: Address): boolean {
  const sites = vmDomains().flatMap(site => [site, `my.${site}`])
  const host = plainHttpsUrl(address)?.hostname ?? ''
  return (
    sites.includes(host) || isDocumentBrowserEntryOrigin(address) || isExactElecPreviewHost(address)
  )
}

function devicePage(address: Address, device: RegExp, sites: string[]): PageOrigin | null {
  const url = plainHttpsUrl(address)
  if (!url) return null
  const [label = '', ...site] = url.hostname.split('.')
  const matches = device.test(label) && sites.includes(site.join('.'))
  return matches ? { origin: url.origin, hostname: url.hostname } : null
}

function plainHttpsUrl(address: Address): URL | null {
  const url = URL.parse(address ?? '')
  return url?.protocol === 'https:' && !url.port && !url.username && !url.password ? url : null
}
