/** Leads the images of outside viewers to the floating work window. */
import { session } from 'electron'
import { createLoginPrompt, type LoginPrompt } from '../../src/auth/login-prompt'
import { lazy } from '../../src/lib/lazy'
import type { Needs } from '../bootstrap'
import type { Windows } from '../shell/windows'
import type { FloatingBall } from './floating-ball'

interface Neighbours {
  floatingBall: FloatingBall
  windows: Windows
}

/** To be called once the floating ball has started. */
export function wireImageHandoff(
  { launches, releases }: Needs<'launches' | 'releases'>,
  { floatingBall, windows }: Neighbours,
) {
  const prompt = lazy(() => {
    const made = createLoginPrompt({
      prepareWindow: () => windows.prepareMainWindow(),
      getWindow: windows.main,
    })
    releases.add('launch prompts', made.dispose)
    return made
  })
  const openLogin: LoginPrompt['open'] = request => prompt().open(request)
  const { cookies } = session.defaultSession
  launches.imageHandoff.serveWith({ cookies, floatingBall, openLogin, windows })
}
