import { isRecord } from '../../lib/is-record'
import { getLocalStorage } from '../../runtime/storage'
import { useUIStore } from '../ui-store'
import { whenHydrated } from './hydration'

// Earlier versions kept two choices in a record of their own. It is taken over once and then removed, or it would undo
// every later choice at the next start.

const storageKey = 'appearance-preferences'

export type AppearancePreferences = { showReasoningTraces?: boolean; collapsibleThinkingBlocks?: boolean }

function loadAppearancePreferences(): AppearancePreferences | null {
  if (typeof window === 'undefined') return null
  const text = getLocalStorage().getItem(storageKey)
  if (text === null) return null
  try {
    const stored: unknown = JSON.parse(text)
    const { showReasoningTraces, collapsibleThinkingBlocks } = isRecord(stored) ? stored : {}
    const preferences = {
      ...(typeof showReasoningTraces === 'boolean' && { showReasoningTraces }),
      ...(typeof collapsibleThinkingBlocks === 'boolean' && { collapsibleThinkingBlocks }),
    }
    return Object.keys(preferences).length > 0 ? preferences : null
  } catch (error) {
    console.warn('Failed to parse stored appearance preferences:', error)
    return null
  }
}

function applyAppearancePreferences({ showReasoningTraces, collapsibleThinkingBlocks }: AppearancePreferences): void {
  const { setShowReasoningTraces, setCollapsibleThinkingBlocks } = useUIStore.getState()
  if (showReasoningTraces !== undefined) setShowReasoningTraces(showReasoningTraces)
  if (collapsibleThinkingBlocks !== undefined) setCollapsibleThinkingBlocks(collapsibleThinkingBlocks)
}

/** Settles when the interface store holds everything that this device remembers. */
export async function initializeAppearancePreferences(): Promise<void> {
  if (typeof window === 'undefined') return
  try {
    await whenHydrated(useUIStore)
    const preferences = loadAppearancePreferences()
    if (preferences) applyAppearancePreferences(preferences)
    getLocalStorage().removeItem(storageKey)
  } catch (error) {
    console.warn('Failed to load appearance preferences:', error)
  }
}
