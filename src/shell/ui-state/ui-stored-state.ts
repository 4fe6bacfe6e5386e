/*
 * Selects the fields of the interface store that are kept, brings records of earlier versions up
 * to date and reads them back field by field. `migrateUIState` has to come before
 * `readStoredUIState`, which knows only the present fields and shapes and would drop what a
 * migration still needs. Damage costs as little as possible: a bad value is left out of the
 * answer, and the rest of the record still counts. `pickStoredUIState` is the way out, and takes
 * its fields from the same two lists that reading uses.
 */
import { parseSetting } from '../../contract/settings'
import { isRecord } from '../../lib/is-record'
import { readStoredPanels } from '../context-panel/context-panel'
import { readStoredTabs } from '../context-panel/context-panel-tabs'
import { readSurfaceZones } from '../context-panel/context-surfaces'
import { isDefaultNotificationTemplate } from '../preferences/notification-templates'
import { sanitizeHiddenWorkStatusSections } from '../work-status-sections'
import type { DeviceChoices, ModelChoice } from './ui-choices'
import { limitTreeWidth, type ContextPanelFields } from './ui-context-panel'
import { initialSettingsOfServer, uiSettingKeys, type UISettings } from './ui-settings'
import type { WindowFields } from './ui-window'
import type { WorkStatusFields } from './ui-work-status'

// The part of the interface store that outlives the page, and how it is read back: from any version, and from records
// that something has damaged.

export const uiStateVersion = 23

export type StoredUIState = UISettings &
  DeviceChoices &
  WorkStatusFields &
  ContextPanelFields &
  Pick<WindowFields, 'isSidebarOpen' | 'sidebarClosedFor' | 'sidebarWidth' | 'queuedMessagesExpanded'>

type Stored = Record<string, unknown>
type Reader<Value> = (value: unknown) => Value | undefined

const readFlag: Reader<boolean> = (value) => (typeof value === 'boolean' ? value : undefined)
const readNumber: Reader<number> = (value) => (typeof value === 'number' && Number.isFinite(value) ? value : undefined)
/**
 * Bad entries go, the list stays: ['a', ' ', 3] becomes ['a']. Texts that stay are not trimmed.
 */
const readTexts: Reader<string[]> = (value) =>
  Array.isArray(value) ? value.filter((text): text is string => typeof text === 'string' && text.trim() !== '') : undefined

/**
 * Builds a reader for a table out of a reader for its entries. An entry that can't be read drops
 * out alone: with `readNumber`, { a: 1, b: 'x' } becomes { a: 1 }.
 */
function tableOf<Value>(read: Reader<Value>): Reader<Record<string, Value>> {
  return (value) => {
    if (!isRecord(value)) return undefined
    const entries = Object.entries(value).map(([key, entry]) => [key, read(entry)] as const)
    return Object.fromEntries(entries.filter((entry): entry is [string, Value] => entry[1] !== undefined))
  }
}

const readModel: Reader<ModelChoice> = (value) =>
  isRecord(value) && typeof value.providerID === 'string' && typeof value.modelID === 'string'
    ? { providerID: value.providerID, modelID: value.modelID }
    : undefined

/** One reader a field; no answer leaves the field's default. Settings are read as the settings record reads them. */
const readers: { [Field in Exclude<keyof StoredUIState, keyof UISettings>]: Reader<StoredUIState[Field]> } = {
  isSidebarOpen: readFlag,
  sidebarClosedFor: (value) => (value === 'left' || value === 'right' ? value : undefined),
  sidebarWidth: readNumber,
  queuedMessagesExpanded: readFlag,
  modelProviderOrder: readTexts,
  lastSelectedModel: readModel,
  autoDeleteLastRunAt: readNumber,
  agentMemoryViewedAt: tableOf(readNumber),
  diffFileLayouts: tableOf((value) => (value === 'side-by-side' || value === 'inline' ? value : undefined)),
  workStatusPanelEnabled: readFlag,
  workStatusExpandedSections: tableOf(readFlag),
  workStatusSectionOrder: readTexts,
  workStatusHiddenSections: (value) => sanitizeHiddenWorkStatusSections(value),
  workStatusHiddenSectionsExplicit: readFlag,
  contextPanelByDirectory: readStoredPanels,
  contextSurfaceZones: readSurfaceZones,
  contextRailOrder: readTexts,
  contextRailHiddenSurfaces: readTexts,
  contextEditorVisible: readFlag,
  contextEditorTreeVisible: readFlag,
  contextEditorTreeWidth: (value) => (typeof value === 'number' ? limitTreeWidth(value) : undefined),
}

/**
 * Complete as long as `readers` is: its type demands a reader for each stored field that is not a
 * setting, so a new one without a reader fails to compile.
 */
const storedFields = [...uiSettingKeys, ...Object.keys(readers)] as (keyof StoredUIState)[]

/**
 * With `isSidebarOpenWhenWide` true and `isSidebarOpen` false, true is stored. Null falls back to
 * `isSidebarOpen`, while false is an answer of its own and is kept.
 */
export function pickStoredUIState(state: StoredUIState & Pick<WindowFields, 'isSidebarOpenWhenWide'>): StoredUIState {
  const stored = Object.fromEntries(storedFields.map((field) => [field, state[field]])) as StoredUIState
  // A sidebar that only made way is there again in the next wide window.
  return { ...stored, isSidebarOpen: state.isSidebarOpenWhenWide ?? state.isSidebarOpen }
}

/** What a stored state says of the fields there are now. Fields of earlier versions end here. */
export function readStoredUIState(stored: unknown): Partial<StoredUIState> {
  if (!isRecord(stored)) return {}
  // Settings that belong to one server are written with the others but skipped here, so an old
  // record can't bring them into a new start.
  const settings = uiSettingKeys.filter((key) => !(key in initialSettingsOfServer)).map((key) => [key, parseSetting(key, stored[key])])
  const others = Object.entries(readers).map(([field, read]) => [field, read(stored[field])])
  // Only undefined is dropped, so false, 0 and empty lists survive. Left in, an undefined would
  // overwrite the default when the answer is spread over it.
  return Object.fromEntries([...settings, ...others].filter(([, value]) => value !== undefined)) as Partial<StoredUIState>
}

// ---- earlier versions

/** What changed with a version, other than that a field came or went. */
const migrations: [version: number, migrate: (state: Stored) => Stored][] = [
  [23, (state) => ({ ...state, tableCellWrap: true })],
  [22, ({ readbackTurnLimit: _turns, readbackUserLimit: _messages, ...state }) => state],
  [21, showTelemetry],
  [18, ({ shortcutOverrides: _overrides, ...state }) => state],
  [14, turnPreviewsIntoBrowserTabs],
  [13, (state) => (typeof state.autoSaveEnabled === 'boolean' ? state : { ...state, autoSaveEnabled: takeFormerAutoSave() })],
  [11, (state) => (state.terminalFontSize === 13 ? { ...state, terminalFontSize: 14 } : state)],
  [
    1,
    ({ notificationTemplates, ...state }) =>
      isDefaultNotificationTemplate(notificationTemplates) ? state : { ...state, notificationTemplates },
  ],
]

/**
 * Runs each step whose number is above the record's version: version 12 gets 23 down to 13, but
 * not 11 or 1. The table runs newest first, so a step can't build on the result of an older one. A
 * new step needs `uiStateVersion` raised to its number. Anything but a record passes through, and
 * `readStoredUIState` turns it into {}.
 */
export function migrateUIState(stored: unknown, version: number): unknown {
  if (!isRecord(stored)) return stored
  return migrations.reduce((state, [since, migrate]) => (version < since ? migrate(state) : state), stored)
}

function showTelemetry(state: Stored): Stored {
  // A list that the user chose stays as it is.
  if (state.workStatusHiddenSectionsExplicit === true) return state
  const workStatusHiddenSections = sanitizeHiddenWorkStatusSections(state.workStatusHiddenSections, false)
  return { ...state, workStatusHiddenSections, workStatusHiddenSectionsExplicit: false }
}

/** Previews of pages became browser tabs. */
function turnPreviewsIntoBrowserTabs(state: Stored): Stored {
  if (!isRecord(state.contextPanelByDirectory)) return state
  const panels = Object.entries(state.contextPanelByDirectory).map(([key, panel]) => {
    // Damaged panels pass unchanged; `readStoredPanels` deals with them when the field is read.
    if (!isRecord(panel)) return [key, panel]
    const tabs = Array.isArray(panel.tabs)
      ? panel.tabs.map((tab: unknown) => (isRecord(tab) && tab.mode === 'preview' ? { ...tab, mode: 'browser' } : tab))
      : []
    const { preview, ...widths } = isRecord(panel.widthByMode) ? panel.widthByMode : {}
    const wasPreview = typeof panel.activeTabId === 'string' && panel.activeTabId.startsWith('preview')
    // The active id is looked up among the tabs as `readStoredTabs` returns them, after their
    // modes were changed. With no tab left it is null.
    const activeTabId = wasPreview ? (readStoredTabs(tabs)[0]?.id ?? null) : panel.activeTabId
    // A browser width that is already there wins, being spread last: { preview: 400, browser: 600
    // } keeps 600, and { preview: 400 } alone gives browser 400.
    const widthByMode = preview === undefined ? widths : { browser: preview, ...widths }
    return [key, { ...panel, tabs, activeTabId, widthByMode }]
  })
  return { ...state, contextPanelByDirectory: Object.fromEntries(panels) }
}

const formerAutoSaveKey = 'morvalen:files:auto-save-enabled'

/** Saving by itself was a value of its own once. */
function takeFormerAutoSave(): boolean {
  // Access to `localStorage` can throw, for instance where the browser blocks storage; saving by
  // itself then counts as on.
  try {
    const value = window.localStorage.getItem(formerAutoSaveKey)
    // The old value is used up by this call: a second one would find nothing and answer true.
    window.localStorage.removeItem(formerAutoSaveKey)
    // Only the text 'false' turns it off. A missing key gives null, and so true.
    return value !== 'false'
  } catch {
    return true
  }
}
