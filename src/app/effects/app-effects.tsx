/*
 * Runs the window's side effects while it's mounted and renders only the host for background work.
 * The two `follow` functions go straight to `useEffect`, so whatever they return is taken as the
 * cleanup.
 */
import { useEffect } from 'react'
import { followOtherWindows } from '../../sessions/follow-server'
import { followMessageQueues } from '../../sessions/queue/follow-queues'
import { useGlobalShortcuts } from '../keys/use-global-shortcuts'
import { BackgroundWorkHost } from './background-work-host'
import { useMiniChatPresence } from './mini-chat-presence'
import { useWindowControlsOverlay } from './window-controls-overlay'

/** What a window does beside its screens. */
export function AppEffects({ isMainWindow }: { isMainWindow: boolean }) {
  useWindowControlsOverlay()
  useGlobalShortcuts()
  useMiniChatPresence()
  useEffect(followMessageQueues, [])
  useEffect(followOtherWindows, [])
  return <BackgroundWorkHost isMainWindow={isMainWindow} />
}
