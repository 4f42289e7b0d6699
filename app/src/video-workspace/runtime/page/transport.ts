/** Moves the player as the editor says. */
import type { PlayerHandle } from '@lattice/player'
import { afterTwoFrames, onMessages, send } from './host'

/** Listens from the start, also to what comes before the page has been drawn. */
export function startTransport(player: () => PlayerHandle | undefined) {
  /** Counts the orders: a pause is confirmed only while it is the last. */
  let epoch = 0

  onMessages({
    seek({ frame }) {
      if (!Number.isInteger(frame)) return
      epoch++
      player()?.seek(frame)
    },
    play() {
      epoch++
      player()?.play()
    },
    pause({ requestId }) {
      const own = ++epoch
      player()?.pause()
      afterTwoFrames(() => {
        const { frame, isPlaying } = player() ?? {}
        if (own === epoch && isPlaying === false) send('pause-settled', { requestId, frame })
      })
    },
  })
}
