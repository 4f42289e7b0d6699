/** Pictures for the timeline's tiles. The host has to capture each of them, so only a few are requested at once. */
import { useEffect, useRef, useState } from 'react'
import { createLimitedQueue, type LimitedQueue } from '../../../lib/limited-queue'
import type { VideoEditApi } from '../../shared/videoEditApi'
import { videoFailureMessage } from './failures'

const AT_ONCE = 2
const MOST_CACHED = 200

export interface ThumbnailRequest {
  api?: Pick<VideoEditApi, 'thumbnail'>
  sessionId: string
  revision: string
  /** The frames of the tiles, from left to right. */
  frames: number[]
  isPaused: boolean
}

export function useThumbnails({ api, sessionId, revision, frames, isPaused }: ThumbnailRequest) {
  const queue = useRef<LimitedQueue>()
  const cache = useRef(new Map<string, string>())
  const [retry, setRetry] = useState(0)
  const [error, setError] = useState('')
  const [, setLoaded] = useState(0)
  const wanted = [...new Set(frames)].join()
  const keyOf = (frame: number | string) => `${sessionId}:${revision}:${frame}`

  // biome-ignore lint/correctness/useExhaustiveDependencies: `keyOf` follows from the session and the revision.
  useEffect(() => {
    if (isPaused) return
    setError('')
    if (!api?.thumbnail || !wanted) return
    queue.current ??= createLimitedQueue(AT_ONCE)
    let isLive = true
    const left = wanted.split(',').filter(frame => !cache.current.has(keyOf(frame)))

    async function work() {
      while (isLive && left.length) {
        const frame = Number(left.shift())
        try {
          const { image } = await queue.current!.run(() => {
            if (!isLive) throw new Error('请求已更新')
            return api!.thumbnail({ sessionId, revision, frame })
          })
          if (!isLive) return
          remember(cache.current, keyOf(frame), image)
          setLoaded(count => count + 1)
        } catch (failure) {
          if (!isLive || isStale(failure)) return
          setError(videoFailureMessage(failure))
        }
      }
    }
    for (let worker = 0; worker < AT_ONCE; worker++) work()
    return () => {
      isLive = false
    }
  }, [api, sessionId, revision, wanted, retry, isPaused])

  return {
    pictureOf: (frame: number) => cache.current.get(keyOf(frame)),
    error: isPaused ? '' : error,
    retry: () => setRetry(retry + 1),
  }
}

/** Whether the film has changed. The page will notice that soon. */
const isStale = (failure: unknown) => String(failure).includes('视频工程已变化')

function remember(cache: Map<string, string>, key: string, image: string) {
  cache.set(key, image)
  if (cache.size > MOST_CACHED) cache.delete(cache.keys().next().value!)
}
