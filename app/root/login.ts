/**
 * The one list of what belongs to a login: what ends when the user signs out, when another account takes over and when
 * the same account's login is renewed. Whoever keeps something for an account has a line here.
 */
import { session } from 'electron'
import { type LoginList, WAIT } from '../src/core/cookies/login-steps'
import type { wireBinding } from './agent/binding'
import type { wireBotHelper } from './agent/bot-helper'
import type { wireComputerUse } from './agent/computer-use'
import type { CoreSockets } from './agent/core-sockets'
import type { EmbeddedBrowser } from './agent/embedded-browser'
import type { Needs } from './bootstrap'
import type { Documents } from './documents/documents'
import type { wireLocalPreview } from './documents/local-preview'
import type { FloatingBall } from './floating/floating-ball'
import type { wireBridge } from './shell/bridge'
import type { wireInterception } from './shell/interception'
import type { wireNotices } from './shell/notices'
import type { Windows } from './shell/windows'

interface Neighbours {
  binding: ReturnType<typeof wireBinding>
  botHelper: ReturnType<typeof wireBotHelper>
  computerUse: ReturnType<typeof wireComputerUse>
  coreSockets: Pick<CoreSockets, 'traffic'>
  documents: Documents
  embeddedBrowser: Pick<EmbeddedBrowser, 'clearSessions'>
  firstMessages: ReturnType<typeof wireBridge>['firstMessages']
  floatingBall: FloatingBall
  interception: ReturnType<typeof wireInterception>
  notices: Pick<ReturnType<typeof wireNotices>, 'forgetTasks'>
  previews: ReturnType<typeof wireLocalPreview>
  windows: Pick<Windows, 'forgetFirstPage'>
}

export function listWhatEndsWithLogin(
  { documentOpen, launches, statistic }: Needs<'documentOpen' | 'launches' | 'statistic'>,
  {
    binding,
    botHelper,
    computerUse,
    coreSockets,
    documents,
    embeddedBrowser,
    firstMessages,
    floatingBall,
    interception,
    notices,
    previews,
    windows,
  }: Neighbours,
): LoginList {
  const { controller: ball, imageHandoffHost } = floatingBall
  const { drafts } = documents

  return [
    {
      name: 'bind tasks',
      signedOut: binding.invalidateCurrent,
      replaced: binding.invalidateForAuthChange,
    },
    { name: 'login import', signedOut: launches.externalLogin.controller.forgetLastCompleted },
    atEnd('statistics', () => statistic.setBaseData({ user_id: '' })),
    atEnd('recent tasks', notices.forgetTasks),
    atEnd('bot helper', botHelper.stop),
    atEnd('computer use', () => computerUse?.endLease()),
    atEnd('deliveries', launches.deliveries.dropUntil),
    // Until another account comes, the last one's user may return to these.
    {
      name: 'opened documents and images',
      replaced(endedAt) {
        const wereWaiting = [documentOpen, launches.imageEdit].map(each =>
          each.forgetUntil(endedAt),
        )
        if (wereWaiting.includes(true)) launches.deliveries.tellOfDropped()
      },
    },
    { name: 'first message', replaced: firstMessages.forgetUntil },
    { name: 'first page', replaced: windows.forgetFirstPage },
    { name: 'inspector', replaced: () => coreSockets.traffic.ifMade()?.clear() },
    { name: 'quick chat', replaced: ball.endChatsUntil },
    {
      name: 'image handoff',
      signedOut: () => imageHandoffHost.clearContext({ signedOut: true }),
      replaced: imageHandoffHost.forgetEntryUrl,
    },
    WAIT,
    // Unsaved edits go out before the access to them is withdrawn.
    atEnd('cloud edits', drafts.saveCloudEdits),
    WAIT,
    always('preview authorization', previews.withdrawAuthorization),
    always('documents and films', drafts.releaseAccountViews),
    atEnd('embedded browser', embeddedBrowser.clearSessions),
    always('local preview', previews.releaseAll),
    WAIT,
    atEnd('offline cache', interception.clearOfflineCache),
    WAIT,
    always('image handoff refresh', launches.imageHandoff.refreshAuthState),
    always('small window', launches.smallWindow.refresh),
    // Chromium writes cookies only now and then, and a crash would bring the login back that has ended.
    atEnd('stored cookies', () => session.defaultSession.cookies.flushStore()),
  ]
}

type Step = (endedAt: number) => unknown

/** Survives a renewed login. */
function atEnd(name: string, step: Step) {
  return { name, signedOut: step, replaced: step }
}

/** Ends with every change, since only the next read of the cookies tells a renewal from another login. */
function always(name: string, step: () => unknown) {
  return { name, changed: step, signedOut: step, replaced: step }
}
