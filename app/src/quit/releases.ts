/** What a quit releases. Each service registers its release where it is made; this list alone gives the order. */
import { errorMessage } from '../lib/coded-error'

const RELEASE_ORDER = [
  'timers',
  'overlays',
  'statistics',
  'tray',
  'file drop',
  'toast',
  'system share',
  'file attach',
  'message boxes',
  'documents',
  'image edit',
  'external open',
  'share open',
  'shortcuts',
  'bot helper',
  'core notice',
  'office preview',
  'video agents',
  'cloud edits',
  'embedded browser',
  'local preview',
  'cookie bridge',
  'launch prompts',
  'image handoff',
  'floating ball',
  'devtools endpoint',
  'editor service',
  'pets',
  'computer use',
  'credential refresh',
  'core lifecycle',
] as const

type ReleaseName = (typeof RELEASE_ORDER)[number]

export function createReleases({ hasBegun }: { hasBegun: () => boolean }) {
  const registered: { name: ReleaseName; release: () => unknown }[] = []
  const running: Promise<void>[] = []

  return {
    /** If the quit has already begun, the service is released at once. */
    add(name: ReleaseName, release: () => unknown) {
      if (hasBegun()) running.push(run(name, release))
      else registered.push({ name, release })
    },

    /** Starts all releases in order without waiting between them, and resolves when every one has ended. */
    async releaseAll() {
      registered.sort((a, b) => RELEASE_ORDER.indexOf(a.name) - RELEASE_ORDER.indexOf(b.name))
      for (const { name, release } of registered.splice(0)) running.push(run(name, release))
      while (running.length) await running.shift()
    },
  }
}

export type Releases = Pick<ReturnType<typeof createReleases>, 'add'>

/** If one release fails, the others still run, and so does the quit. */
async function run(name: string, release: () => unknown): Promise<void> {
  try {
    await release()
  } catch (error) {
    console.error(`[main] ${name} stop failed: ${errorMessage(error)}`)
  }
}
