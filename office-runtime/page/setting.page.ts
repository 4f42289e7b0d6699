/** What an editor's page knows from its address, and its way to the host. */
import type { HostBridge } from '../host/channels'
import { pickLabels } from './pick-labels'

export const query = new URLSearchParams(location.search)
export const editable = query.get('mode') === 'tab'
export const locale = query.get('lang') ?? 'en'
export const host = (window as unknown as { orvoOfficeHost: HostBridge }).orvoOfficeHost

export const translate = <Labels>(all: { en: Labels; zh: NoInfer<Labels> }) =>
  pickLabels(locale, all)
