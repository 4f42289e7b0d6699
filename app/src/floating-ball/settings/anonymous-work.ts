/** The work page that quick chat opens while nobody is signed in. It lies on the site that carries the login. */
import { deployment } from '../../foundation/deployment'

export { isDesktopBootstrapEntryUrl as isAnonymousWorkUrl } from '../../bridge/workspace-pages'

export const ANONYMOUS_WORK_URL = `https://${deployment().bootstrapEntryHost}/?vm_target=elec&status=online&orvodesk_surface=floating_work`
