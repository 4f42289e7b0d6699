/** Gives every page a bind task of its own, and runs the bindings of all pages one after another. */
import type { WebContents } from 'electron'
import { isDesktopBootstrapEntryUrl } from '../../bridge/workspace-pages'
import { type Navigation, watchNavigations } from '../../window/navigation-watcher'
import { abortError } from '../abort'
import type { DeviceBindResult } from '../bind-result'
import type { BindingRuntime } from '../binding/binding-run'
import { createCurrentDeviceBindTaskManager } from './bind-task'

export type BindTaskManager = ReturnType<typeof createCurrentDeviceBindTaskManager>

export function createWindowDeviceBindTasks(
  runBinding: (runtime: BindingRuntime, owner: WebContents) => Promise<DeviceBindResult>,
) {
  const pages = new Map<WebContents, { manager: BindTaskManager; release: () => void }>()
  let chain: Promise<unknown> = Promise.resolve()

  return {
    managerOf: (owner: WebContents) => (pages.get(owner) ?? adopt(owner)).manager,

    invalidateForAuthChange() {
      for (const { manager } of pages.values()) manager.invalidateForAuthChange()
    },

    invalidateCurrent() {
      for (const { release } of [...pages.values()]) release()
    },
  }

  function adopt(owner: WebContents) {
    const manager = createCurrentDeviceBindTaskManager({
      runBinding: runtime => enqueue(runtime, owner),
    })
    const onNavigation = ({ url, isMainFrame }: Navigation) => {
      if (isMainFrame && !isDesktopBootstrapEntryUrl(url)) release()
    }
    // A navigation that starts on the entry site may be redirected away from it.
    const stopWatching = watchNavigations(owner, { started: onNavigation, replaced: onNavigation })
    owner.on('destroyed', release).on('render-process-gone', release)
    pages.set(owner, { manager, release })
    return { manager }

    function release() {
      manager.invalidateCurrent()
      pages.delete(owner)
      stopWatching()
      owner.off('destroyed', release).off('render-process-gone', release)
    }
  }

  /** The next binding begins when this one has returned, and so after its wait for the device. */
  function enqueue(runtime: BindingRuntime, owner: WebContents) {
    const binding = chain.then(() => {
      if (runtime.signal?.aborted) throw abortError('cancelled')
      return runBinding(runtime, owner)
    })
    chain = binding.catch(() => {}) // the task that gets `binding` reports the failure
    return binding
  }
}
