/** Takes an accepted drop to quick chat when the cloud configuration says so, else to the main window. */
import type { QuickIssue } from '../../floating-ball/records'
import type { AcceptedFileDrop } from './channels'

export interface RouteOptions<Mode> {
  cloudConfig?: {
    speedBallTrigger?: string
    smallWindowMode?: Mode
    quickIssues?: readonly QuickIssue[]
  } | null
  openSmall(
    batch: AcceptedFileDrop & { smallWindowMode?: Mode; quickIssues: QuickIssue[] },
  ): Promise<{ ok: boolean } | undefined>
  openMain(): unknown
  mainQueue: { enqueue(batch: AcceptedFileDrop): unknown }
}

export async function routeFileDrop<Mode>(
  batch: AcceptedFileDrop,
  { cloudConfig, openSmall, openMain, mainQueue }: RouteOptions<Mode>,
): Promise<'mini_window' | 'main_window'> {
  if (cloudConfig?.speedBallTrigger === 'mini_window') {
    const { smallWindowMode } = cloudConfig
    const quickIssues = (cloudConfig.quickIssues ?? []).map(({ title, query }) => ({
      title,
      query,
    }))
    try {
      if ((await openSmall({ ...batch, smallWindowMode, quickIssues }))?.ok === true)
        return 'mini_window'
    } catch {
      // The main window takes the files instead.
    }
  }
  openMain()
  mainQueue.enqueue(batch)
  return 'main_window'
}
