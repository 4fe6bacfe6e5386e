/*
 * Puts together the main window and picks its screen: a boot screen of the desktop shell, the
 * connect screen without a server, or the workspace, with a lock over it or in its place. The
 * hooks below App each follow one concern, such as the splash, the lock or a change of server. A
 * change of server and the first sign-in both end in beginAnew, which raises the generation; as
 * that is the workspace's key, the workspace is mounted anew and the start runs again. Overlays,
 * toasts and the shells' own parts stand outside the error boundary, so a crash in the workspace
 * leaves them up.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import { LockedWindow } from '../access/gate/locked-window'
import { type SessionLock, useSessionLock } from '../access/gate/session-lock'
import { type RuntimeApis, RuntimeApisContext } from '../runtime/apis'
import { isDesktopLocalRuntime } from '../runtime/desktop-bridge'
import { isStartupGateOpen, restartToDefaultHost, shouldUseDesktopCliRecovery } from '../runtime/desktop-windows'
import {
  disconnectedRuntimeKey,
  getApiBaseUrl,
  getRuntimeKey,
  isSameRuntimeEndpoint,
  onRuntimeEndpointChanged,
  type RuntimeSwitchNotice,
} from '../runtime/endpoint'
import { isPhoneShell } from '../runtime/platform'
import { isStartupTraceEnabled, recordStartupTrace } from '../runtime/startup-trace'
import { resetStoresForRuntimeSwitch } from '../runtime/switch-reset'
import { useComposerInputStore } from '../sessions/drafts/composer-input-store'
import { blockWindowWhile } from '../shell/busy-store'
import { ErrorBoundary } from '../ui/error-boundary'
import { LateView, leaveOut } from '../ui/late-view'
import { ToastHost } from '../ui/toast'
import { WindowEffects } from './effects/window-effects'
import { ConnectionNotice } from './start-up/failures/connection-notice'
import { ReadySignal } from './start-up/ready-signal'
import { useRestoredSessionCheck } from './start-up/restore-session'
import { useBootScreen } from './start-up/splash/boot-screen'
import { BusyOverlay } from './start-up/splash/busy-overlay'
import { fadeSplash } from './start-up/splash/splash'
import { StartupOverlay } from './start-up/splash/startup-overlay'
import { type DesktopBoot, useDesktopBoot } from './start-up/use-desktop-boot'
import { useOpenRequests } from './start-up/use-open-requests'
import { useWindowStart } from './start-up/use-window-start'
import { Workspace } from './workspace'

/** The main window: decides which screen it shows while it gets from "no server yet" to "ready", and after. */
export function App({ apis }: { apis: RuntimeApis }) {
  const boot = useDesktopBoot()
  const lock = useSessionLock()
  // The two differ in what stays mounted: under "locked" the workspace lives on beneath the lock,
  // under "closed" it is not rendered at all.
  const isLocked = lock === 'locked' || lock === 'closed'
  // Only phones begin without one.
  const hasServer = getRuntimeKey() !== disconnectedRuntimeKey
  // Behind a lock or without a server the start is skipped, as its requests could not be answered.
  const start = useWindowStart({ isSkipped: isLocked || !hasServer })
  // The start has to come first, since its restart is part of what beginAnew does.
  const { generation, beginAnew } = useRuntimeGeneration(start.restart)
  const loadBootScreen = useBootScreen((state) => state.load)
  // Null as well while no loader for boot screens is registered. Then the choice falls through to
  // the connect screen or the workspace.
  const bootScreen = boot.screen && boot.screen.screen !== 'main' && loadBootScreen ? boot.screen : null

  useEditorFile(apis)
  useTraceOfMount()
  useSplash(boot, start.hasFailed)
  useRestoredSessionCheck()
  useOpenRequests()
  useFirstEntrance(lock, beginAnew)

  // The order of the conditions matters: a boot screen goes before the check for a server, and the
  // lock is looked at only when there is one.
  return (
    <RuntimeApisContext value={apis}>
      <ReadySignal />
      {boot.isDesktopShell && <LateView load={loadDesktopWindow} props={boot} onFailure={leaveOut} />}
      <ErrorBoundary>
        {bootScreen && loadBootScreen ? (
          <LateView load={loadBootScreen} props={{ screen: bootScreen, onCliAvailable: startAnew }} />
        ) : !hasServer ? (
          <LateView load={loadConnectScreen} props={{}} />
        ) : (
          <>
            {lock !== 'closed' && <Workspace key={generation} />}
            {lock === 'open' && <ConnectionNotice hasFailed={start.hasFailed} />}
            {isLocked && (
              <LockedWindow>
                <LateView load={loadLockScreen} props={{}} />
              </LockedWindow>
            )}
          </>
        )}
        <WindowEffects runtimeGeneration={generation} />
      </ErrorBoundary>
      {boot.isDesktopShell && <StartupOverlay ready={boot.status === 'valid' || start.hasFailed} />}
      <BusyOverlay />
      {isPhoneShell() && <LateView load={loadPhoneShell} props={{}} onFailure={leaveOut} />}
      <ToastHost />
    </RuntimeApisContext>
  )
}

/**
 * Dynamic imports, so that this module does not pull these views in itself. As constants outside
 * the component they stay the same function from render to render.
 */
const loadConnectScreen = () => import('../mobile/connect/connect-screen').then((module) => module.ConnectScreen)
const loadPhoneShell = () => import('../mobile/shell/phone-shell').then((module) => module.PhoneShell)
const loadDesktopWindow = () => import('./start-up/desktop-window').then((module) => module.DesktopWindow)
const loadLockScreen = () => import('../access/gate/lock-screen').then((module) => module.LockScreen)

/** Raised with every announcement of a server: what hangs on it is made anew. */
function useRuntimeGeneration(restart: () => void) {
  const [generation, setGeneration] = useState(0)
  // Stores are reset before the generation is raised, so the new workspace does not mount on the
  // old contents.
  const beginAnew = useCallback(
    (notice: RuntimeSwitchNotice) => {
      // For another server the stores are reset already.
      if (isSameRuntimeEndpoint(notice)) resetStoresForRuntimeSwitch(notice)
      // The new state also renders App again, which is when it reads afresh whether there is a
      // server.
      setGeneration((last) => last + 1)
      restart()
    },
    [restart],
  )
  // Subscribes again whenever restart changes, so that an announcement does not call an outdated
  // one.
  useEffect(() => onRuntimeEndpointChanged(beginAnew), [beginAnew])
  return { generation, beginAnew }
}

/** Before anybody had signed in, the server refused whatever the window asked for. */
function useFirstEntrance(lock: SessionLock, beginAnew: (notice: RuntimeSwitchNotice) => void): void {
  /** The server that was closed. */
  const closedServer = useRef<string | null>(null)
  useEffect(() => {
    const [runtimeKey, apiBaseUrl] = [getRuntimeKey(), getApiBaseUrl()]
    // True only when "closed" is followed directly by "open" on the same server. With key A closed
    // and key A open it is the first entrance; with key B open it is not, because the announcement
    // of B has begun anew already.
    const isFirst = lock === 'open' && closedServer.current === runtimeKey
    // Any state but "closed" clears the memory. Going from "locked" to "open" therefore keeps the
    // workspace as it was, and a second run while open does nothing.
    closedServer.current = lock === 'closed' ? runtimeKey : null
    // Former and present server are the same in this notice, which makes beginAnew reset the
    // stores itself.
    if (isFirst) beginAnew({ runtimeKey, apiBaseUrl, previousRuntimeKey: runtimeKey, previousApiBaseUrl: apiBaseUrl })
  }, [lock, beginAnew])
}

/** What is open in the editor around the page is offered to the message. */
function useEditorFile({ vscode }: RuntimeApis): void {
  // Does nothing where the page has no editor around it. What the subscription returns goes to
  // React as the effect's cleanup.
  useEffect(() => vscode?.onActiveEditorChanged?.(useComposerInputStore.getState().setActiveEditorFile), [vscode])
}

function useTraceOfMount(): void {
  useEffect(() => {
    recordStartupTrace('App:mounted')
    if (!isStartupTraceEnabled()) return
    console.info('Once the window has started: console.table(__MORVALEN_STARTUP_TRACE__)')
  }, [])
}

function useSplash({ isDesktopShell, status }: DesktopBoot, hasFailed: boolean): void {
  // The outcome of the boot counts as known only at the status "valid".
  const isOpen = isStartupGateOpen({ isDesktopShell, bootOutcomeKnown: status === 'valid' })
  useEffect(() => {
    // A failed start takes the splash away at once, even with the gate still closed, as the
    // failure would otherwise stay hidden behind it.
    if (hasFailed) return void fadeSplash(0)
    // Handed back to React as the cleanup, unlike above, where void drops the result.
    if (isOpen) return fadeSplash(150)
  }, [isOpen, hasFailed])
}

/** OpenCode's command-line tool is there now. */
async function startAnew(): Promise<void> {
  const start = { isDesktopShell: true, isDesktopLocalOriginActive: isDesktopLocalRuntime() }
  // The recovery restarts to the default host and blocks the window meanwhile. In the other case
  // loading the page again is enough to repeat the whole start.
  if (shouldUseDesktopCliRecovery(start)) await blockWindowWhile(restartToDefaultHost())
  else window.location.reload()
}
