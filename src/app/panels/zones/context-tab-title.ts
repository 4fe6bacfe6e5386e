/*
 * Finds the text for a tab. contextTabTitle chooses it from the tab's own fields and a table of
 * session titles; useChatTabSessionTitles supplies that table and keeps it current for the chat
 * tabs.
 */
import { useCallback, useRef, useSyncExternalStore } from 'react'
import type { Translate } from '../../../i18n/translate'
import { revealHiddenCharacters } from '../../../lib/hidden-characters'
import { pathBaseName } from '../../../lib/paths'
import { sessionIdOfTab, type ContextPanelTab } from '../../../shell/context-panel/context-panel-tabs'
import { previewUrlHost } from '../../../shell/context-panel/preview-urls'
import { getChildStoreRegistry } from '../../../sync/directories/child-store-registry'
import { getGlobalSessionIndex } from '../../../sync/global-session-index'
import { keepIfSame } from '../../../sync/same-content'
import { surfaceLabel } from '../rail/rail-surfaces'

/** By session id. */
export type SessionTitles = Readonly<Record<string, string>>

const noTitles: SessionTitles = {}

export function contextTabTitle(tab: ContextPanelTab, titles: SessionTitles, t: Translate): string {
  const { mode, label, targetPath } = tab
  if (mode === 'chat') {
    // Blank counts as missing: a title of spaces is trimmed to '' and gives way to the stored
    // fallback, then to the general word for a chat.
    const title = titles[sessionIdOfTab(tab) ?? '']?.trim()
    return title || tab.sessionTitleFallback?.trim() || t('contextPanel.mode.chat')
  }
  // Here the host goes before the label; for the modes below, the label comes first.
  if (mode === 'browser') return previewUrlHost(targetPath ?? undefined) || label || t('contextPanel.mode.browser')
  if (label) return label
  if (mode === 'file' && targetPath) return revealHiddenCharacters(pathBaseName(targetPath))
  return surfaceLabel(mode, t)
}

/** Follows the titles of these sessions, wherever they live. Without any it follows nothing. */
export function useChatTabSessionTitles(sessionIds: readonly string[]): SessionTitles {
  const titles = useRef(noTitles)
  const subscribe = useCallback((wake: () => void) => {
    // The child stores only give the signal. The titles themselves are read from the global index.
    return getChildStoreRegistry()?.subscribeAllSelected((state) => state.session, wake) ?? (() => {})
  }, [])
  const read = () => {
    const { sessions } = getGlobalSessionIndex()
    // A session that the index lacks is left out, so its tab takes the fallback.
    const next = Object.fromEntries(sessionIds.flatMap((id) => (sessions.has(id) ? [[id, sessions.get(id)!.title]] : [])))
    // useSyncExternalStore compares snapshots by identity: a new object at each read would make it
    // render without end.
    titles.current = keepIfSame(titles.current, next)
    return titles.current
  }
  const hasSessions = sessionIds.length > 0
  return useSyncExternalStore(hasSessions ? subscribe : subscribeToNothing, hasSessions ? read : readNothing)
}

const subscribeToNothing = () => () => {}
const readNothing = () => noTitles
