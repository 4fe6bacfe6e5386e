import { type ContextPanels, type ContextPanelState, limitPanels, readStoredPanels } from './context-panel'
import { type ContextPanelTab, limitTabsPerMode } from './context-panel-tabs'

// Windows side by side have panels of the same folders, and share one record of them.

type ProtectedTabs = (directory: string) => (tab: ContextPanelTab) => boolean

/** What is stored, with what this window changed in it: `known` are its panels before, `own` after. A panel leaves the record only by its age. */
export function joinPanels(stored: unknown, known: ContextPanels, own: ContextPanels, isProtectedIn: ProtectedTabs): ContextPanels {
  const joined = readStoredPanels(stored)
  for (const [directory, panel] of Object.entries(own)) {
    const other = joined[directory]
    if (panel !== known[directory]) joined[directory] = other ? joinPanel(other, known[directory], panel, isProtectedIn(directory)) : panel
  }
  return limitPanels(joined)
}

/** Only tabs that this window has closed are gone. */
function joinPanel(
  stored: ContextPanelState,
  known: ContextPanelState | undefined,
  own: ContextPanelState,
  isProtected: (tab: ContextPanelTab) => boolean,
): ContextPanelState {
  const changed = Object.entries(own).filter(([field, value]) => value !== known?.[field as keyof ContextPanelState])
  const joined: ContextPanelState = { ...stored, ...Object.fromEntries(changed), touchedAt: Math.max(stored.touchedAt, own.touchedAt) }
  const tabs = joinTabs(stored.tabs, known?.tabs ?? [], own.tabs)
  return { ...joined, tabs: limitTabsPerMode(tabs, (tab) => tab.id === joined.activeTabId || isProtected(tab)) }
}

function joinTabs(stored: ContextPanelTab[], known: ContextPanelTab[], own: ContextPanelTab[]): ContextPanelTab[] {
  const elsewhere = new Map(stored.map((tab) => [tab.id, tab]))
  const newer = own.map((tab) => {
    const other = elsewhere.get(tab.id)
    return other && (known.includes(tab) || other.touchedAt > tab.touchedAt) ? other : tab
  })
  const mine = new Set([...known, ...own].map(({ id }) => id))
  return [...newer, ...stored.filter(({ id }) => !mine.has(id))]
}
