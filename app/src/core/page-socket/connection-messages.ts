/** Answers what a page says and asks just before it connects to a gateway (local-first.preload.ts). */
import { trustedSender } from '../../bridge/trusted-hosts'
import { parseCoreAddr } from '../../foundation/core/core-address'
import type { MessageHandlers } from '../../lib/message-handlers'
import { CORE_HEALTH, CURRENT_VM } from './channels'
import { parseVmConnection } from './vm-matching'

const PROBE_TIMEOUT_MS = 800

export interface ConnectionMessagesOptions {
  currentVmStore: { record(vmId: string, isProd: boolean): unknown }
  probePort: (host: string, port: number, timeoutMs: number) => Promise<boolean>
}

export function answerConnectionMessages(
  handlers: MessageHandlers,
  { currentVmStore, probePort }: ConnectionMessagesOptions,
) {
  handlers.listen(CURRENT_VM, trustedSender, (_nothing, { url }) => {
    const vm = parseVmConnection(new URL(url).hostname)
    if (vm) currentVmStore.record(vm.vmId, vm.isProd)
  })
  handlers.answer(CORE_HEALTH, trustedSender, false, () => {
    const { host, port } = parseCoreAddr()
    return probePort(host, port, PROBE_TIMEOUT_MS)
  })
}
