import { isSettingKey, limitsOf } from '../../contract/settings'
import { moveItem } from '../move-item'
import { initialUISettings, type UISettings } from './ui-settings'
import { createSetters, type Change, type Setters } from './ui-setters'

// What the user chose for the interface: the settings this store holds, and choices that stay on this device.

export type ModelChoice = { providerID: string; modelID: string }
export type DiffFileLayout = 'side-by-side' | 'inline'

export type DeviceChoices = {
  /** Order of the provider sections in the model pickers. */
  modelProviderOrder: string[]
  lastSelectedModel: ModelChoice | null
  /** When the last clean-up of old sessions ran, in milliseconds. */
  autoDeleteLastRunAt: number | null
  /** When the user last left an agent memory list, by scope and project. */
  agentMemoryViewedAt: Record<string, number>
  /** How a file's diff is laid out, by path. Newest last. */
  diffFileLayouts: Record<string, DiffFileLayout>
}

const initialDeviceChoices: DeviceChoices = {
  modelProviderOrder: [],
  lastSelectedModel: null,
  autoDeleteLastRunAt: null,
  agentMemoryViewedAt: {},
  diffFileLayouts: {},
}

type Choices = UISettings & DeviceChoices

export type ChoicesState = Choices &
  Setters<Omit<Choices, 'lastSelectedModel' | 'agentMemoryViewedAt' | 'diffFileLayouts'>> & {
    setLastSelectedModel(providerID: string, modelID: string): void
    setAgentMemoryViewedAt(key: string, time: number): void
    setDiffFileLayout(path: string, layout: DiffFileLayout): void

    isFavoriteModel(providerID: string, modelID: string): boolean
    toggleFavoriteModel(providerID: string, modelID: string): void
    /** Moves a favourite to the place of another. */
    reorderFavoriteModel(moved: ModelChoice, target: ModelChoice): void
    toggleHiddenModel(providerID: string, modelID: string): void
    toggleFavoriteAgent(name: string): void
    addRecentModel(providerID: string, modelID: string): void

    /** Bring the two sizes onto the page. */
    applyFontSize(): void
    applyPadding(): void
  }

const mostRecentModels = 20
const mostDiffLayouts = 200

/** The store takes no number beyond the limits of its setting. */
function withinLimits(field: keyof Choices, value: unknown): unknown {
  if (!isSettingKey(field) || typeof value !== 'number') return value
  const { min, max } = limitsOf(field)
  return Math.min(max, Math.max(min, value))
}

export function createChoicesState(change: Change<Choices>, get: () => Choices): ChoicesState {
  const initial: Choices = { ...initialUISettings(), ...initialDeviceChoices }
  const toggleModel = (list: 'favoriteModels' | 'hiddenModels', choice: ModelChoice) =>
    change((state) => ({ [list]: toggled(state[list], choice, isSameModel) }))
  return {
    ...initial,
    ...createSetters(initial, change, withinLimits),

    // Archived sessions can't be archived once more.
    setSessionRetentionOnlyArchived: (isOnly) =>
      change({ sessionRetentionOnlyArchived: isOnly, ...(isOnly && { sessionRetentionAction: 'delete' }) }),
    setSessionRetentionAction: (action) =>
      change((state) => ({ sessionRetentionAction: state.sessionRetentionOnlyArchived ? 'delete' : action })),

    setLastSelectedModel: (providerID, modelID) => change({ lastSelectedModel: { providerID, modelID } }),
    setAgentMemoryViewedAt: (key, time) => change((state) => ({ agentMemoryViewedAt: { ...state.agentMemoryViewedAt, [key]: time } })),
    setDiffFileLayout: (path, layout) =>
      change((state) => {
        const others = Object.entries(state.diffFileLayouts).filter(([other]) => other !== path)
        return { diffFileLayouts: Object.fromEntries([...others, [path, layout] as const].slice(-mostDiffLayouts)) }
      }),

    isFavoriteModel: (providerID, modelID) => get().favoriteModels.some((model) => isSameModel(model, { providerID, modelID })),
    toggleFavoriteModel: (providerID, modelID) => toggleModel('favoriteModels', { providerID, modelID }),
    reorderFavoriteModel: (moved, target) =>
      change(({ favoriteModels }) => {
        const from = favoriteModels.findIndex((model) => isSameModel(model, moved))
        const to = favoriteModels.findIndex((model) => isSameModel(model, target))
        return { favoriteModels: moveItem(favoriteModels, from, to) }
      }),
    toggleHiddenModel: (providerID, modelID) => toggleModel('hiddenModels', { providerID, modelID }),
    toggleFavoriteAgent: (name) =>
      change((state) => ({ favoriteAgents: toggled(state.favoriteAgents, name, (left, right) => left === right) })),
    addRecentModel: (providerID, modelID) =>
      change((state) => {
        const others = state.recentModels.filter((model) => !isSameModel(model, { providerID, modelID }))
        return { recentModels: [{ providerID, modelID }, ...others].slice(0, mostRecentModels) }
      }),

    applyFontSize: () => applyFontSize(get().fontSize),
    applyPadding: () => applyPadding(get().padding),
  }
}

// ---- lists

function isSameModel(left: ModelChoice, right: ModelChoice): boolean {
  return left.providerID === right.providerID && left.modelID === right.modelID
}

function toggled<Item>(list: Item[], item: Item, isSame: (left: Item, right: Item) => boolean): Item[] {
  const others = list.filter((other) => !isSame(other, item))
  return others.length < list.length ? others : [...list, item]
}

// ---- sizes on the page

/** All sizes of the interface count in rem, so they follow the document's font size. */
function applyFontSize(percent: number): void {
  document.documentElement.style.fontSize = percent === 100 ? '' : `${percent}%`
}

const lineHeights = {
  '--line-height-tight': 1.25,
  '--line-height-normal': 1.5,
  '--line-height-relaxed': 1.625,
  '--line-height-loose': 2,
}

/** Distances follow the root of the scale and lines a small part of it: twice the padding is not half the content. */
function applyPadding(percent: number): void {
  const { style } = document.documentElement
  const scale = percent / 100
  if (scale === 1) {
    for (const name of ['--padding-scale', ...Object.keys(lineHeights)]) style.removeProperty(name)
    return
  }
  style.setProperty('--padding-scale', String(Math.sqrt(scale)))
  for (const [name, height] of Object.entries(lineHeights)) {
    style.setProperty(name, (height * (1 + (scale - 1) * 0.15)).toFixed(3))
  }
}
