import { useEffect } from 'react'
import { followOtherWindows } from '../../sessions/follow-server'
import { followMessageQueues } from '../../sessions/queue/message-queue'
import { useGlobalShortcuts } from '../keys/use-global-shortcuts'
import { BackgroundWorkHost } from './background-work-host'
import { useMiniChatPresence } from './mini-chat-presence'
import { useWindowControlsOverlay } from './window-controls-overlay'

/** What the main window does beside its screens. */
export function AppEffects({ backgroundWorkEnabled }: { backgroundWorkEnabled: boolean }) {
  useWindowControlsOverlay()
  useGlobalShortcuts()
  useMiniChatPresence()
  useEffect(followMessageQueues, [])
  useEffect(followOtherWindows, [])
  return <BackgroundWorkHost backgroundWorkEnabled={backgroundWorkEnabled} />
}
