/*
 * Mounts followers that work through hooks and effects, and wraps two components that draw nothing
 * themselves in the provider of the fireworks.
 */
import { useEffect } from 'react'
import { focusChatInput } from '../../sessions/chat-scope'
import { useToastPlace } from '../../ui/toast-place'
import { useAppActiveHeartbeat } from '../effects/active-heartbeat'
import { useRoutingEvents } from '../effects/routing-events'
import { ignoreStillPointer } from '../effects/still-pointer'
import { useFileOpenRequests } from '../panels/use-file-open-requests'
import { CoverOfChat } from './cover-of-chat'
import { FireworksProvider } from './fireworks/fireworks'
import { ReachedGoal } from './fireworks/reached-goal'
import { followNarrowWindow } from './follow-narrow-window'

/** What the main window follows once it has started: nothing of it shows in the first picture. */
export function LateFollowers() {
  useAppActiveHeartbeat()
  useRoutingEvents()
  useFileOpenRequests()
  // The function answers with its own way to stop, which React calls on unmount, or with undefined
  // in a mini chat window.
  useEffect(followNarrowWindow, [])
  useEffect(ignoreStillPointer, [])
  useEffect(() => useToastPlace.setState({ focusWayOn: focusChatInput }), [])
  // `ReachedGoal` has to stay inside the provider: outside, the context's default would make its
  // celebration do nothing.
  return (
    <FireworksProvider>
      <ReachedGoal />
      <CoverOfChat />
    </FireworksProvider>
  )
}
