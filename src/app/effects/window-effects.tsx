/*
 * Gathers the lasting effects of the main window in one component, and holds those that are too
 * short for files of their own. Code that the first picture can do without comes through
 * lateModule: until it is there, an effect that needs it does nothing, and it runs again once
 * useLateModule hands the module over. The functions started in this way answer how to stop, and
 * React calls that as the cleanup. Where runtimeGeneration is a dependency, a new generation ends
 * the work and begins it anew.
 */
import { useEffect } from 'react'
import { useConfigStore } from '../../config/config-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { isPhoneShell } from '../../runtime/platform'
import { SessionAuthState } from '../../runtime/session-auth-store'
import { syncContextSurfaceZonesFromStorage } from '../../shell/context-panel/context-zone-sync'
import { applyMobileKeyboardMode } from '../../shell/preferences/mobile-keyboard-mode'
import { useUIStore } from '../../shell/ui-store'
import { useAppFontEffects } from '../../theme/fonts/app-fonts'
import { lateModule, useLateModule } from '../../ui/late-module'
import { useDeepLinkRouting } from '../routing/use-deep-link-routing'
import { useManifest, usePwaInstallPrompt } from '../start-up/install-prompt'
import { useIsStartOver } from '../start-up/late-code'
import { useServerSettings } from '../start-up/use-server-settings'
import { useHostSessionStatusReconcile } from './follow-session-statuses'
import { useRootScrollLock } from './root-scroll-lock'
import { useStrayFiles } from './stray-files'
import { useWindowTitle } from './window-title'

const lateActions = lateModule(() => import('../keys/global-actions'), { isUrgent: true })
const lateSpeech = lateModule(() => import('./spoken-session'))
const lateDiagnostics = lateModule(() => import('../diagnostics/late-work'))
const latePrefetch = lateModule(() => import('../start-up/idle-prefetch'))
const lateDamagedFiles = lateModule(() => import('../start-up/failures/damaged-files'))
// Safari's keyboard lies over the message until it is here.
const lateKeyboardRoom = lateModule(() => import('./keyboard-room'), { isUrgent: true })

/** What the main window keeps up for as long as it lives, whichever screen it shows. It draws nothing. */
export function WindowEffects({ runtimeGeneration }: { runtimeGeneration: number }) {
  useAppFontEffects()
  useServerSettings(runtimeGeneration)
  useHostSessionStatusReconcile(runtimeGeneration)
  useIdlePrefetch(runtimeGeneration)
  useManifest()
  usePwaInstallPrompt()
  useWindowTitle()
  useDeepLinkRouting()
  useHostMenus()
  useRootScrollLock()
  useStrayFiles()
  useEffect(syncContextSurfaceZonesFromStorage, [])
  useSpokenSessions()
  useDiagnostics()
  useDamagedFiles(runtimeGeneration)
  useDocumentFlags()
  useFadingSessionError()
  return null
}

function useIdlePrefetch(runtimeGeneration: number): void {
  const isConnected = useConfigStore((state) => state.isInitialized && state.isConnected)
  // The hook has to stand before the &&. Behind it, it would be skipped while there is no
  // connection, and React needs the same hooks in the same order on every render.
  const isWanted = useIsStartOver() && isConnected
  const prefetch = useLateModule(latePrefetch)
  // The effect doesn't read runtimeGeneration; it is listed so that prefetching begins again with
  // each generation. Losing the connection runs the cleanup, too, because isWanted turns false.
  useEffect(() => (isWanted ? prefetch?.prefetchWhenIdle() : undefined), [isWanted, prefetch, runtimeGeneration])
}

function useHostMenus(): void {
  useEffect(() => {
    // A choice in the first seconds waits for the code, and hastens it.
    const perform = async (event: Event) => (await lateActions.load())?.performGlobalAction(event)
    // The listener is there from the first mount, before the actions are loaded. The same function
    // must be handed to removeEventListener, or the listener would outlive the component.
    window.addEventListener('morvalen:menu-action', perform)
    return () => window.removeEventListener('morvalen:menu-action', perform)
  }, [])
}

function useSpokenSessions(): void {
  const speech = useLateModule(lateSpeech)
  // The first run usually finds no module and returns undefined. The dependency on speech brings
  // the second run, whose answer ends the subscription to the session store.
  useEffect(() => speech?.speakOfSessions(), [speech])
}

function useDiagnostics(): void {
  const diagnostics = useLateModule(lateDiagnostics)
  useEffect(() => diagnostics?.startDiagnostics(), [diagnostics])
}

function useDamagedFiles(runtimeGeneration: number): void {
  const damagedFiles = useLateModule(lateDamagedFiles)
  const isLocked = SessionAuthState(({ state }) => state !== 'ok')
  // While signing in is still needed, nothing is followed. A lock that comes later changes
  // isLocked, so the cleanup stops what was running, and unlocking starts it afresh.
  useEffect(() => (isLocked ? undefined : damagedFiles?.followDamagedFiles()), [damagedFiles, isLocked, runtimeGeneration])
}

function useDocumentFlags(): void {
  const isWide = useUIStore((state) => state.wideChatLayoutEnabled)
  const hasLastingScrollbars = useUIStore((state) => state.alwaysShowScrollbars)
  // toggle answers a boolean, and React accepts only a function or undefined from an effect: void
  // drops the answer. setProperty below returns nothing, so it needs no void.
  useEffect(() => void document.documentElement.classList.toggle('wide-chat-layout', isWide), [isWide])
  useEffect(() => void document.documentElement.classList.toggle('mv-lasting-scrollbars', hasLastingScrollbars), [hasLastingScrollbars])
  const inputBarOffset = useUIStore((state) => state.inputBarOffset)
  useEffect(() => document.documentElement.style.setProperty('--mv-input-bar-offset', `${inputBarOffset}px`), [inputBarOffset])
  const keyboardMode = useUIStore((state) => state.mobileKeyboardMode)
  useEffect(() => void applyMobileKeyboardMode(keyboardMode), [keyboardMode])
  const keyboardRoom = useLateModule(lateKeyboardRoom)
  // Just one way of making room runs at a time. In the phone shell the mode doesn't matter for the
  // choice; elsewhere 'native' means that the page doesn't give way by itself. When the mode
  // changes, the cleanup of giveWayToKeyboard first takes its class and its inset off the root
  // element.
  useEffect(() => {
    if (isPhoneShell()) return keyboardRoom?.followPhoneKeyboard()
    return keyboardMode === 'native' ? undefined : keyboardRoom?.giveWayToKeyboard()
  }, [keyboardMode, keyboardRoom])
}

const timeToReadError = 5000

/**
 * Every error gets its full time. One that comes 3000 ms after another cancels the first timer,
 * and is cleared at 8000 ms instead of 5000.
 */
function useFadingSessionError(): void {
  const error = useSessionUiStore((state) => state.error)
  useEffect(() => {
    if (!error) return
    const timer = setTimeout(useSessionUiStore.getState().clearError, timeToReadError)
    return () => clearTimeout(timer)
  }, [error])
}
