/** The hosts, keys and ids of the service that this build talks to. */
import values from '../../deployment.json'

export interface Deployment {
  /** The product's web domain: its login cookies lie here. */
  webDomain: string
  /** The maker's further domains whose pages are trusted like the product's own. */
  makerDomains: string[]
  /** The site of the workspace and its account and device APIs. */
  workHost: string
  /** A second site below which devices have their pages. */
  secondWorkHost: string
  /** The site that carries login and device binding before a device exists. */
  bootstrapEntryHost: string
  /** The maker's own site whose pages hold device pages, like the workspace's. */
  parentPageHost: string
  /** The address of the configuration service: here the workspace's own. */
  apiBase: string
  /** The host of the cloud gateway's WebSocket. */
  cloudHost: string
  /** The product's public site. */
  mainWebHost: string
  /** The cloud API in production and in test. */
  cloudApiHosts: string[]
  /** The login gateways, the registration form and the survey API: their answers are never cached. */
  loginHosts: string[]
  /** The static files of the online document preview. */
  webOfficeHost: string
  /** The storage behind signed download addresses, and the host of chat media. */
  downloadHosts: string[]
  faqApiHost: string
  faqPageOrigin: string
  /** The notification push platform in production and in test. */
  pushPlatformHosts: string[]
  /** An unpackaged build trusts a failing certificate of a host below these. */
  devCertificateDomains: string[]
  /** The test gateway that serves the device APIs while pages are debugged locally. */
  localVmApiIp: string
  /** The update service of each build environment. */
  updateBases: { test: string; prod: string }
  /** Python package indexes, in the order tried: the Huawei Cloud, Tsinghua and Alibaba Cloud mirrors, then the public one. */
  pipIndexUrls: string[]
  /** Shared with the core, for the key of imported logins. A release build fills it in; it is never in the sources. */
  keygenSalt: string
  logEndpoint: string
  statisticsHost: string
  /** How the statistics service knows the client: a reverse domain name and 32 hex digits. */
  statisticsPackageId: string
  statisticsAppKey: string
  beaconHost: string
  /** The picture of an agent that has none of its own, in session notifications. */
  defaultAvatarUrl: string
  /** Where the articles of WeChat's official accounts lie; an exported chat with such a link is named after it. */
  chatArticleHost: string
}

export const deployment = (): Deployment => values
