import { type ContextPanels, type ContextPanelState, getZoneState, limitPanels, readStoredPanels } from './context-panel'
import { type ContextPanelTab, limitTabsPerMode } from './context-panel-tabs'
import { contextZones } from './context-surfaces'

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

/** Tabs that either window has closed are gone, unless this one still needs them. */
function joinPanel(
  stored: ContextPanelState,
  known: ContextPanelState | undefined,
  own: ContextPanelState,
  isProtected: (tab: ContextPanelTab) => boolean,
): ContextPanelState {
  const changed = Object.entries(own).filter(([field, value]) => value !== known?.[field as keyof ContextPanelState])
  const joined: ContextPanelState = { ...stored, ...Object.fromEntries(changed), touchedAt: Math.max(stored.touchedAt, own.touchedAt) }
  const shown = contextZones.map((zone) => getZoneState(own, zone).activeTabId)
  const isNeeded = (tab: ContextPanelTab) => shown.includes(tab.id) || isProtected(tab)
  const tabs = joinTabs(stored.tabs, known?.tabs ?? [], own.tabs, isNeeded)
  return { ...joined, tabs: limitTabsPerMode(tabs, (tab) => tab.id === joined.activeTabId || isProtected(tab)) }
}

function joinTabs(
  stored: ContextPanelTab[],
  known: ContextPanelTab[],
  own: ContextPanelTab[],
  isNeeded: (tab: ContextPanelTab) => boolean,
): ContextPanelTab[] {
  const elsewhere = new Map(stored.map((tab) => [tab.id, tab]))
  const isClosedElsewhere = (tab: ContextPanelTab) => known.includes(tab) && !elsewhere.has(tab.id) && !isNeeded(tab)
  const kept = own.filter((tab) => !isClosedElsewhere(tab))
  const newer = kept.map((tab) => {
    const other = elsewhere.get(tab.id)
    return other && (known.includes(tab) || other.touchedAt > tab.touchedAt) ? other : tab
  })
  const mine = new Set([...known, ...own].map(({ id }) => id))
  return [...newer, ...stored.filter(({ id }) => !mine.has(id))]
}
