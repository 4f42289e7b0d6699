/** Reports what users choose in the tray's menu, for personal accounts only. */
import {
  createProductAnalytics,
  type ProductAnalyticsOptions,
} from '../../foundation/telemetry/product-analytics'
import type { RecentTasksStore } from './recent-tasks'
import type { TrayProductEvent } from './tray'

interface TrayAnalyticsOptions extends Pick<ProductAnalyticsOptions, 'fetch' | 'getDeviceId'> {
  recentTasks: Pick<RecentTasksStore, 'getAnalyticsContext'>
}

export function createTrayAnalytics({ recentTasks, ...options }: TrayAnalyticsOptions) {
  const report = createProductAnalytics({
    ...options,
    // A function rather than a value, so that the id comes from the store's current context and
    // not from the one at creation.
    getUserId: () => recentTasks.getAnalyticsContext().userId,
    allPlatforms: true,
  })

  return (event: TrayProductEvent) => {
    // The store's context turns impersonal at logout, so clicks made after it are dropped here.
    if (recentTasks.getAnalyticsContext().personal) report({ ...event })
  }
}
