import { useEffect } from 'react'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useChatCoverStore } from '../../sync/activity/chat-cover-store'

/** Main windows listen to it (app/effects/mini-chat-presence.ts). */
const channelName = 'morvalen:mini-chat-presence'
/** A mark of the main window runs out by itself, in case this one dies. */
const repeatTime = 5_000

/** Tells the main window what its user reads here. A window that is covered or has no focus is not read. */
export function useReportViewed(): void {
  const sessionId = useSessionUiStore((state) => state.currentSessionId)
  const directory = useSessionUiStore((state) => state.currentSessionDirectory)
  useEffect(() => {
    if (!sessionId || !directory || typeof BroadcastChannel === 'undefined') return
    const channel = new BroadcastChannel(channelName)
    const send = (viewed: boolean) => channel.postMessage({ type: 'mini-chat-session-presence', sessionId, directory, viewed })
    let wasViewed = false
    const report = () => {
      const isViewed = document.visibilityState === 'visible' && document.hasFocus() && !useChatCoverStore.getState().isCovered
      if (isViewed || wasViewed) send(isViewed)
      wasViewed = isViewed
    }
    const leave = () => wasViewed && send(false)
    report()
    const timer = setInterval(report, repeatTime)
    const events: [EventTarget, string, () => void][] = [
      [window, 'focus', report],
      [window, 'blur', report],
      [document, 'visibilitychange', report],
      [window, 'pagehide', leave],
    ]
    for (const [target, event, listener] of events) target.addEventListener(event, listener)
    const stopFollowingCover = useChatCoverStore.subscribe(report)
    return () => {
      stopFollowingCover()
      clearInterval(timer)
      for (const [target, event, listener] of events) target.removeEventListener(event, listener)
      leave()
      channel.close()
    }
  }, [sessionId, directory])
}
