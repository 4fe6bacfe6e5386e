/*
 * Builds the small window: start-up, lock and splash on the outside, and inside them the
 * synchronised workspace with its chat, dialogs and effects. The state of the lock decides which
 * layers are mounted, and the start is skipped while it holds the window. Parts not needed at once
 * are loaded late. Events from the page and keys reach the session stores through the effects,
 * which live and end with the workspace.
 */
import { useEffect } from 'react'
import { LockedWindow } from '../access/gate/locked-window'
import { useSessionLock } from '../access/gate/session-lock'
import { useConfigStore } from '../config/config-store'
import { MiniChatWindow } from '../desktop/mini-chat/mini-chat-window'
import { type RuntimeApis, RuntimeApisContext } from '../runtime/apis'
import { opencodeClient } from '../runtime/opencode/client'
import { setCurrentSession } from '../sessions/current-session'
import { useDirectoryStore } from '../sessions/directories/directory-store'
import { followOtherWindows } from '../sessions/follow-server'
import { followMessageQueues } from '../sessions/queue/follow-queues'
import { useSessionUiStore } from '../sessions/session-ui-store'
import { useShortcutActions } from '../shell/shortcuts/use-shortcut-actions'
import { useWindowParts } from '../shell/window-parts'
import { SyncProvider } from '../sync/sync-provider'
import { useAppFontEffects } from '../theme/fonts/app-fonts'
import { noteMissingDialog } from '../ui/dialogs/question'
import { ErrorBoundary } from '../ui/error-boundary'
import { LateView, leaveOut } from '../ui/late-view'
import { TooltipProvider } from '../ui/popups/tooltip'
import { ToastHost } from '../ui/toast'
import { BackgroundWorkHost } from './effects/background-work-host'
import { useHostSessionStatusReconcile } from './effects/follow-session-statuses'
import { useRootScrollLock } from './effects/root-scroll-lock'
import { SessionListSync } from './effects/session-list-sync'
import { useStrayFiles } from './effects/stray-files'
import { useWindowControlsOverlay } from './effects/window-controls-overlay'
import { useWindowTitle } from './effects/window-title'
import { openNewChat } from './keys/window-actions'
import { listenToWindowKeys } from './keys/window-keys'
import { useIsStartOver } from './start-up/late-code'
import { LayoutDialogs } from './layout/layout-dialogs'
import { ConnectionNotice } from './start-up/failures/connection-notice'
import { ReadySignal } from './start-up/ready-signal'
import { fadeSplash } from './start-up/splash/splash'
import { useServerSettings } from './start-up/use-server-settings'
import { useWindowStart } from './start-up/use-window-start'

/**
 * Kept outside the component so that each render passes the same function. The module is fetched
 * when the loader is first called, and its named export is picked out as the component.
 */
const loadFramelessWindow = () => import('../desktop/window-controls/frameless-window').then((module) => module.FramelessWindow)
const loadLockScreen = () => import('../access/gate/lock-screen').then((module) => module.LockScreen)

/** A small window: the same application around a single chat. */
export function MiniChatRoot({ apis }: { apis: RuntimeApis }) {
  const lock = useSessionLock()
  // Both states show the lock screen, but they differ below: 'locked' keeps the workspace mounted
  // behind it, while 'closed' takes it away, and with it the sync, the effects and what its
  // components held.
  const isLocked = lock === 'locked' || lock === 'closed'
  const start = useWindowStart({ isSkipped: isLocked })
  useServerSettings(0)
  const isInitialized = useConfigStore((state) => state.isInitialized)
  useEffect(() => {
    // The splash must also go when the window is locked: the start is skipped then, and waiting
    // for it would leave the splash over the lock screen. What fadeSplash returns serves as the
    // effect's cleanup.
    if (isInitialized || isLocked) return fadeSplash(100)
  }, [isInitialized, isLocked])
  return (
    <RuntimeApisContext value={apis}>
      <ReadySignal />
      <LateView load={loadFramelessWindow} props={{}} onFailure={leaveOut} />
      <ErrorBoundary>
        {lock !== 'closed' && <Workspace />}
        {lock === 'open' && <ConnectionNotice hasFailed={start.hasFailed} />}
        {isLocked && (
          <LockedWindow>
            <LateView load={loadLockScreen} props={{}} />
          </LockedWindow>
        )}
      </ErrorBoundary>
      <ToastHost />
    </RuntimeApisContext>
  )
}

/**
 * A component of its own, so that a change of directory or transport renders this part and not the
 * root with its start-up and lock.
 */
function Workspace() {
  const directory = useDirectoryStore((state) => state.currentDirectory)
  const transport = useConfigStore((state) => state.settingsMessageStreamTransport)
  return (
    <SyncProvider sdk={opencodeClient.getSdkClient()} transport={transport} directory={directory}>
      <TooltipProvider delayDuration={300} skipDelayDuration={150}>
        <Effects />
        <SessionListSync />
        <BackgroundWorkHost isMainWindow={false} />
        <MiniChatWindow />
        <WindowDialogs />
        <LayoutDialogs />
      </TooltipProvider>
    </SyncProvider>
  )
}

function WindowDialogs() {
  const dialogs = useWindowParts((state) => state.dialogs)
  // Until the start is over this is false, which React draws as nothing. The position serves as
  // key, so dialogs may be added at the end without disturbing the earlier ones; a change of order
  // would give a mounted place another loader.
  return useIsStartOver() && dialogs.map((load, index) => <LateView key={index} load={load} props={{}} onFailure={noteMissingDialog} />)
}

/**
 * Draws nothing. As a child of the providers it can use their contexts, and when it renders again
 * its siblings need not.
 */
function Effects() {
  useWindowControlsOverlay()
  useAppFontEffects()
  useWindowTitle()
  useRootScrollLock()
  useStrayFiles()
  useHostSessionStatusReconcile(0)
  useShortcutActions({ new_chat: openNewChat })
  // These functions are handed over as the effects themselves: each runs once per mount, and what
  // it returns is called at unmount.
  useEffect(listenToWindowKeys, [])
  useEffect(followMessageQueues, [])
  useEffect(followOtherWindows, [])
  useEffect(() => {
    // The detail comes from whoever sends the event, so its fields are checked before use. An id
    // of " abc " becomes "abc"; a missing, blank or non-text one ends up empty and is ignored, as
    // is the session already open. A directory that is no text is passed on as null.
    const open = ({ detail }: CustomEvent<{ sessionId?: unknown; directory?: unknown } | null>) => {
      const sessionId = typeof detail?.sessionId === 'string' ? detail.sessionId.trim() : ''
      // The store is read at the time of the event. The effect runs once, so an id taken from a
      // render would stay that of the first.
      if (!sessionId || sessionId === useSessionUiStore.getState().currentSessionId) return
      setCurrentSession(sessionId, typeof detail?.directory === 'string' ? detail.directory : null)
    }
    window.addEventListener('morvalen:open-session', open as EventListener)
    // Removal needs the very function that was added, which is why the handler has a name.
    return () => window.removeEventListener('morvalen:open-session', open as EventListener)
  }, [])
  return null
}
