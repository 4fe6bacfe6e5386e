import { type RefObject, useEffect } from 'react'
import type { TrackerDetail } from '../../contract/trackers'
import type { Loaded } from '../data/load-cache'

/** In milliseconds, after an answer. */
const whileChecksRun = 10_000
const otherwise = 60_000

/** Reads an open pull request again and again while its view can be seen: checks end, others answer, agents push. */
export function useLookingAgain(view: RefObject<HTMLElement | null>, { value, isLoading, loadedAt, reload }: Loaded<TrackerDetail> & { reload(): Promise<void> }): void {
  const isOpenPull = value?.reference.kind === 'pull' && value.reference.state === 'open'
  const wait = value?.pull?.checks?.pending ? whileChecksRun : otherwise
  useEffect(() => {
    // The last answer may still be out.
    if (!isOpenPull || isLoading) return undefined
    const timer = setInterval(() => !document.hidden && view.current?.checkVisibility() && void reload(), wait)
    return () => clearInterval(timer)
  }, [isOpenPull, isLoading, wait, loadedAt, reload, view])
}
