import { useEffect, useRef } from 'react'
import { isVSCodeWebView } from '../../runtime/platform'
import { getChatDirectory } from '../../sessions/directories/chat-directory'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { openSessionTarget } from '../../sessions/open-session-target'
import { openNewSessionDraft, returnToLastDraft } from '../../sessions/drafts/session-draft'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useContextSurfaceViews } from '../../shell/context-panel/context-surface-views'
import type { ContextSurfaceMode } from '../../shell/context-panel/context-surfaces'
import { countLayerEntries, enterPlace, leaveLayerEntries, replacePlace } from '../../shell/history-places'
import { useLayoutViews } from '../../shell/layout-views'
import { showChat, uncoverChat } from '../../shell/show-chat'
import { countStepsOutOfSettings, nextSettingsStep } from '../../shell/settings-steps'
import { useUIStore } from '../../shell/ui-store'
import { leaveForms } from '../../shell/unsaved-forms'
import { closeOverlays } from '../../ui/dialogs/overlay-stack'
import { closeOnBack } from './close-on-back'
import { isLocationInSync, readDeepLink, writeSearch, type DeepLink, type RoutingState } from './deep-link'

/** Keeps the window and its address in step. Mounted once by the application's root. */
export function useDeepLinkRouting(): void {
  const isStarted = useRef(false)
  useEffect(() => {
    if (!isStarted.current) {
      isStarted.current = true
      void openFromAddress()
    }
    // In an editor the address is the host's.
    return isVSCodeWebView() ? undefined : followWindow()
  }, [])
}

/** Counts the links, so that of two quick steps through the history the later one wins. */
let lastLink = 0
let isOpening = false

async function openFromAddress(): Promise<void> {
  const link = readDeepLink(location.search)
  const isToBeSeen = link?.sessionId != null && isNewVisit()
  if (isToBeSeen) useUIStore.getState().closeMainSurfaces()
  if (link) await openLink(link, isToBeSeen ? Date.now() : undefined)
  writeAddress({ replace: true })
}

/** Somebody has followed a link, or a notice of the system: a reload leaves everything where it was. */
function isNewVisit(): boolean {
  const [visit] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[]
  return visit?.type === 'navigate'
}

/** `uncoversBefore`: no panel that was open until then lies over the session. Its folder is known only once that is found. */
async function openLink(link: DeepLink, uncoversBefore?: number): Promise<void> {
  const own = (lastLink += 1)
  isOpening = true
  try {
    // At once: what the user opens or closes while the session is looked up stays.
    const isInSettings = openSettings(link)
    if (link.sessionId) await openSessionTarget(link.sessionId, link.messageId)
    if (own === lastLink && uncoversBefore !== undefined) uncoverChat(getChatDirectory(), uncoversBefore)
    if (own === lastLink && !isInSettings) openPanel(link, () => own === lastLink)
  } finally {
    if (own === lastLink) isOpening = false
  }
}

/** A link without a settings page leaves the settings. */
function openSettings({ settingsPage }: DeepLink): boolean {
  const { setSettingsPage, setSettingsDialogOpen } = useUIStore.getState()
  const isNamed = settingsPage !== null && useLayoutViews.getState().settings !== null
  if (isNamed) setSettingsPage(settingsPage)
  setSettingsDialogOpen(isNamed)
  return isNamed
}

/** Panels belong to a folder, and a window that has just begun may not know its own yet. */
function openPanel(link: DeepLink, isWanted: () => boolean): void {
  const directory = getChatDirectory()
  if (directory) return openPanelIn(directory, link)
  const stop = useDirectoryStore.subscribe(({ currentDirectory }) => {
    if (!currentDirectory) return
    stop()
    if (isWanted()) openPanelIn(getChatDirectory() ?? currentDirectory, link)
  })
}

function openPanelIn(directory: string, { tab, diffFile }: DeepLink): void {
  const { showContextSurface, openContextDiff } = useUIStore.getState()
  if (tab && tab !== 'chat' && hasSurface(tab)) showContextSurface(directory, tab)
  if (diffFile && (!tab || tab === 'diff') && hasSurface('diff')) openContextDiff(directory, diffFile)
}

function hasSurface(mode: ContextSurfaceMode): boolean {
  return useContextSurfaceViews.getState().surfaces[mode] !== undefined
}

// ---- the address follows the window, and the window the browser's history

function followWindow(): () => void {
  const stops = [
    closeOnBack(),
    useSessionUiStore.subscribe((state, previous) => {
      if (state.currentSessionId !== previous.currentSessionId) writeAddress()
    }),
    useUIStore.subscribe((state, previous) => {
      const isSame = state.isSettingsDialogOpen === previous.isSettingsDialogOpen && state.settingsPage === previous.settingsPage
      if (!isSame) writeAddress()
    }),
  ]
  window.addEventListener('popstate', openFromHistory)
  return () => {
    for (const stop of stops) stop()
    window.removeEventListener('popstate', openFromHistory)
  }
}

async function openFromHistory(): Promise<void> {
  const isOwnStep = isSteppingBack
  isSteppingBack = false
  const shown = readRoutingState()
  // A step inside a view, which follows it by itself.
  if (isLocationInSync(shown, location.search)) return
  if (isOwnStep) return writeAddress()
  // What lies over a session, such as a question about it, goes with it. What is half typed stays, and the address goes back to it.
  const isOtherSession = (readDeepLink(location.search)?.sessionId ?? null) !== shown.sessionId
  const isLeaving = shown.isSettingsOpen ? await leaveForms(() => {}) : !isOtherSession || (await closeOverlays())
  if (!isLeaving) return writeAddress()
  const link = readDeepLink(location.search)
  if (link?.settingsPage && shown.isSettingsOpen && link.sessionId === shown.sessionId) return void openSettings(link)
  // The page below the settings is still wanted when only they are left.
  if ((link?.sessionId ?? null) !== shown.sessionId) showChat()
  if (!link) return returnToDraft()
  await openLink(link)
  // Another session may have been opened while this one was looked up.
  writeAddress({ replace: true })
}

/** An address without a link is that of a new session's draft. */
function returnToDraft(): void {
  // A link that is still opening has lost, and the steps on the way are no entries of the history.
  lastLink += 1
  isOpening = true
  useUIStore.getState().setSettingsDialogOpen(false)
  if (useSessionUiStore.getState().currentSessionId) openNewSessionDraft(returnToLastDraft())
  isOpening = false
}

/** While the browser goes back to the entry from which the settings were opened, or to that of a draft of which a session was made. */
let isSteppingBack = false

function writeAddress({ replace = false } = {}): void {
  const state = readRoutingState()
  if (isOpening || isSteppingBack || isVSCodeWebView() || isLocationInSync(state, location.search)) return
  const address = location.pathname + writeSearch(state, location.search) + location.hash
  // A session takes the entry of the draft that it was made of: Back leads to where the user was before both, if that was here.
  const { materializedDraftSessionId: made } = useSessionUiStore.getState()
  const hasBefore = window.navigation?.currentEntry!.index > countLayerEntries()
  if (hasBefore && made && made === state.sessionId && !readDeepLink(location.search)?.sessionId) {
    isSteppingBack = !state.isSettingsOpen && leaveLayerEntries()
    if (isSteppingBack) return
    replace = true
  }
  const steps = countStepsOutOfSettings()
  const wasInSettings = readDeepLink(location.search)?.settingsPage != null
  const isLeaving = !state.isSettingsOpen && wasInSettings
  if (replace || (isLeaving && steps === 0)) replacePlace(state.isSettingsOpen ? history.state : null, address)
  else if (state.isSettingsOpen) enterPlace(nextSettingsStep(), address, !wasInSettings)
  else if (!isLeaving) enterPlace(null, address)
  else {
    // Closed settings leave no steps behind: Back leads to where the user was before them, and not into them again.
    isSteppingBack = true
    history.go(-steps)
  }
}

function readRoutingState(): RoutingState {
  const { isSettingsDialogOpen: isSettingsOpen, settingsPage } = useUIStore.getState()
  return { sessionId: useSessionUiStore.getState().currentSessionId, isSettingsOpen, settingsPage }
}
