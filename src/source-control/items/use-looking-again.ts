import { type RefObject, useEffect, useEffectEvent, useRef } from 'react'
import type { TrackerDetail } from '../../contract/trackers'
import { useGitStore } from '../../git/state/git-store'
import { isAllPushed } from '../../git/sync/sync-plan'
import { normalizePath } from '../../lib/paths'
import { subscribeAppEvents } from '../../sync/events/app-event-stream'
import type { Loaded } from '../data/load-cache'

/** In milliseconds, after an answer. */
const whileChecksRun = 10_000
const otherwise = 60_000

type Read = Loaded<TrackerDetail> & { reload(): Promise<void> }

/**
 * Reads an open pull request again and again while its view can be seen: checks end, others answer, agents push. What was pushed from its
 * own `directory` shows at once, and so does what the user has done with an issue or pull request on another device.
 */
export function useLookingAgain(
  view: RefObject<HTMLElement | null>,
  { value, isLoading, loadedAt, reload }: Read,
  directory: string,
): void {
  const pull = value?.reference.kind === 'pull' && value.reference.state === 'open' ? value.reference : null
  const isOpenPull = pull !== null
  const pushedSha = useGitStore(({ directories }) => {
    const status = directories.get(normalizePath(directory))?.status
    return status && isAllPushed(status) && status.pushPlace?.branch === pull?.head ? status.commit : null
  })
  const followPush = useEffectEvent(() => {
    if (pushedSha && pushedSha !== pull?.headSha) void reload()
  })
  // Some hosts notice a push only a moment later.
  const awaitedUntil = useRef(0)
  useEffect(() => {
    awaitedUntil.current = Date.now() + otherwise
    followPush()
  }, [pushedSha])
  const followActivity = useEffectEvent((number: number) => {
    if (number === value?.reference.number) void reload()
  })
  useEffect(() => subscribeAppEvents((event) => event.type === 'source-control-activity' && followActivity(event.number)), [])
  const isBehind = pushedSha !== null && pushedSha !== pull?.headSha
  const areChecksRunning = Boolean(value?.pull?.checks?.pending)
  useEffect(() => {
    // The last answer may still be out.
    if (!isOpenPull || isLoading) return undefined
    // Others may have pushed more since, and then it stays another commit.
    const isSoon = areChecksRunning || (isBehind && Date.now() < awaitedUntil.current)
    const wait = isSoon ? whileChecksRun : otherwise
    const timer = setInterval(() => !document.hidden && view.current?.checkVisibility() && void reload(), wait)
    return () => clearInterval(timer)
  }, [isOpenPull, isLoading, areChecksRunning, isBehind, loadedAt, reload, view])
}
