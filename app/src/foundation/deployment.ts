/** The hosts, keys and ids of the service that this build talks to. */
import values from '../../deployment.json'

export interface Deployment {
  /** The product's web domain: its login cookies lie here. */
  webDomain: string
  /** The maker's further domains whose pages are trusted like the product's own. */
  makerDomains: string[]
  /** The site of the workspace and its account and device APIs. */
  workHost: string
  /** The site that carries login and device binding before a device exists. */
  bootstrapEntryHost: string
  /** The maker's own site whose pages hold device pages, like the workspace's. */
  parentPageHost: string
  apiBase: string
  /** The host of the cloud gateway's WebSocket. */
  cloudHost: string
  logEndpoint: string
  statisticsHost: string
  /** How the statistics service knows the client: a reverse domain name and 32 hex digits. */
  statisticsPackageId: string
  statisticsAppKey: string
  beaconHost: string
}

export const deployment = (): Deployment => values
