/**
 * The registry of the documents that the system opened with the client, or that the user chose in a page. It lives in
 * memory for the whole run, gives pages ids in place of paths, and serves a file only to the frames that own it.
 */
import { codedError } from '../../lib/coded-error'
import { createDocumentAnalytics } from './analytics'
import { createAnnouncer } from './announcer'
import { createChatBindings } from './chat-bindings'
import { createDefaultGuide, type DefaultGuideOptions } from './default-guide/guide'
import { guideForOwners } from './default-guide/owned-guide'
import { createDocumentEntries, describeEntry, makeOwner, type Owner, originOf } from './entries'
import { createIntake, type IntakeOptions } from './intake'
import { createDocumentReads } from './reads'

export interface DocumentOpenOptions extends IntakeOptions {
  defaultGuide?: Pick<DefaultGuideOptions, 'recordPath' | 'native'>
  platform?: NodeJS.Platform
}

export function createDocumentOpenService({
  defaultGuide,
  platform = process.platform,
  ...intakeOptions
}: DocumentOpenOptions = {}) {
  const entries = createDocumentEntries(platform)
  const announcer = createAnnouncer()
  const analytics = createDocumentAnalytics(() => announcer.publish('analytics'))
  const { hasLinks, forgetUntil, ...intake } = createIntake(
    { analytics, announcer, entries },
    intakeOptions,
  )
  const { associationsOf, ...bindings } = createChatBindings(entries.owned)
  const reads = createDocumentReads(entries.owned)
  const guide =
    platform === 'darwin' && defaultGuide
      ? createDefaultGuide({
          ...defaultGuide,
          onChange: result => announcer.publish({ defaults: true, result }),
        })
      : undefined

  return {
    ...intake,
    ...bindings,
    ...reads,
    ...guideForOwners(guide, entries.owned),
    analytics,
    attachWindow: announcer.attachWindow,
    holdFor: announcer.holdFor,
    acknowledge: announcer.acknowledge,
    resolve: entries.resolve,
    analyticsContext: (fileId: unknown) => entries.find(fileId)?.analytics,
    isOpenedBySystem: (fileId: unknown) => entries.find(fileId)?.systemOpenPending === true,
    hasResource: (id: unknown) => entries.find(id) !== undefined,
    hasDocuments: () => entries.all().length > 0 || hasLinks(),

    /** Makes the caller an owner of every entry. */
    state(owner: Owner, scope: string) {
      for (const entry of entries.all()) makeOwner(entry, owner)
      return {
        windowFocused: announcer.isWindowFocused(),
        analyticsEvents: analytics.pending(),
        deliveries: announcer.pending(),
        files: entries.all().map(describeEntry),
        associations: associationsOf(scope),
      }
    },

    confirmOpened(fileIds: unknown, owner: Owner): boolean {
      if (!Array.isArray(fileIds)) return false
      for (const fileId of fileIds) {
        const entry = entries.owned(fileId, owner)
        if (!entry?.systemOpenPending) continue
        entry.systemOpenPending = false
        analytics.opened(entry.analytics)
      }
      return true
    },

    /** The page opens a known file again: what follows counts for a new cycle. */
    activateAnalytics(fileId: unknown, previousOpenId: unknown, owner: Owner) {
      const entry = entries.owned(fileId, owner)
      if (!entry) return
      if (!entry.systemOpenPending && entry.analytics.file_open_id === previousOpenId)
        entry.analytics = analytics.cycle(entry.realPath)
      return describeEntry(entry)
    },

    /** Nothing is delivered: the page decides whether its chooser's result still applies. */
    async registerSelectedFile(filePath: unknown, owner: Owner) {
      const origin = originOf(owner)
      const file = await entries.inspect(filePath)
      const entry = entries.register(file, analytics.cycle(file.realPath))
      if (!origin || originOf(owner) !== origin) throw codedError('FORBIDDEN')
      makeOwner(entry, owner)
      return describeEntry(entry)
    },

    /** Forgets what was opened no later than `time`. Returns whether a document among it had not reached a page yet. */
    forgetUntil(time: number): boolean {
      forgetUntil(time)
      entries.forgetUntil(time)
      return announcer.dropUntil(time)
    },

    async dispose() {
      await Promise.all([intake, announcer, entries, bindings, reads].map(part => part.dispose()))
    },
  }
}

export type DocumentOpenService = ReturnType<typeof createDocumentOpenService>
