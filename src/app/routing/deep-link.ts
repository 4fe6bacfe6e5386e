import { isContextSurfaceMode, type ContextSurfaceMode } from '../../shell/context-panel/context-surfaces'

// What the address of the main window says: `?session=…&message=…`, `&settings=…` with a page of the settings, and in links
// also `&tab=…` with a panel and `&diff=…` with a changed file. Other parameters belong to others and stay as they are.

const ownParameters = ['session', 'message', 'settings', 'tab', 'diff'] as const

export type DeepLink = {
  sessionId: string | null
  messageId: string | null
  settingsPage: string | null
  tab: 'chat' | ContextSurfaceMode | null
  diffFile: string | null
}

/** Null when the address names nothing to open. */
export function readDeepLink(search: string): DeepLink | null {
  const parameters = new URLSearchParams(search)
  const read = (name: (typeof ownParameters)[number]) => parameters.get(name)?.trim() || null
  const link: DeepLink = {
    sessionId: read('session'),
    messageId: read('message'),
    settingsPage: read('settings'),
    tab: readTab(read('tab')),
    diffFile: read('diff'),
  }
  const { messageId: _onlyWithItsSession, ...places } = link
  return Object.values(places).some(Boolean) ? link : null
}

function readTab(value: string | null): DeepLink['tab'] {
  if (value === 'files') return 'file'
  return value === 'chat' || isContextSurfaceMode(value) ? value : null
}

/** What of the window its address keeps. */
export type RoutingState = { sessionId: string | null; isSettingsOpen: boolean; settingsPage: string }

export function writeSearch({ sessionId, isSettingsOpen, settingsPage }: RoutingState, search: string): string {
  const parameters = new URLSearchParams(search)
  for (const name of ownParameters) parameters.delete(name)
  if (sessionId) parameters.set('session', sessionId)
  if (isSettingsOpen) parameters.set('settings', settingsPage)
  return parameters.size > 0 ? `?${parameters}` : ''
}

export function isLocationInSync(state: RoutingState, search: string): boolean {
  return listOwn(search) === listOwn(writeSearch(state, ''))
}

function listOwn(search: string): string {
  const parameters = new URLSearchParams(search)
  return JSON.stringify(ownParameters.map((name) => parameters.getAll(name)))
}
