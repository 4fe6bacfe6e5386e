/*
 * Builds the part of the interface store that holds one context panel per folder and the docking
 * zones that all folders share. An action hands a pure change from `context-panel-changes` to
 * `changePanel`, which finds the panel by its folder key, normalizes it, applies the change and
 * writes the result, with any related fields, in one store update. Opening a tab goes on from
 * there to what the files or browser surface has to do next, such as jumping to a line. Closing
 * tabs first asks the files room about unsaved text, so it may finish later than the call. The
 * helpers at the end limit sizes, compare folders and turn a plan into a tab key and back.
 */
import { spaceIdOfDirectory } from '../../contract/space-folders'
import { normalizePath } from '../../lib/paths'
import {
  contextPanelDirectoryKey,
  createContextPanel,
  getActiveZoneTab,
  isSurfaceShown,
  limitPanels,
  limitSurfaceSize,
  normalizePanel,
  surfaceHeightLimits,
  surfaceWidthLimits,
  type ContextPanels,
  type ContextPanelState,
  type SurfaceSizes,
} from '../context-panel/context-panel'
import {
  closeTabs,
  closeZone,
  focusTab,
  moveFilePaths,
  moveSurface,
  openTab,
  reorderTabs,
  setTabTarget,
  toggleSurface,
  toggleZoneExpanded,
} from '../context-panel/context-panel-changes'
import { getContextFilesRoom, hasLiveProjectActionTerminal } from '../context-panel/context-panel-rooms'
import {
  contextTabId,
  isFileBrowserTab,
  isFileTab,
  isPullRequestListTab,
  type ContextPanelTab,
  type ContextPanelTabInput,
} from '../context-panel/context-panel-tabs'
import {
  withSurfaceZone,
  zoneOfSurface,
  type ContextSurfaceMode,
  type ContextSurfaceZones,
  type ContextZone,
} from '../context-panel/context-surfaces'
import { requestBrowserNavigation } from '../context-panel/pending-browser-navigation'
import { normalizePreviewUrl } from '../context-panel/preview-urls'
import { createSetters, type Change, type Setters } from './ui-setters'
import type { WindowFields } from './ui-window'

// The context panels of all folders, as the interface store keeps and changes them. Actions take the folder; without one
// they do nothing.

export type ContextPanelFields = {
  /** By `contextPanelDirectoryKey`. */
  contextPanelByDirectory: ContextPanels
  /**
   * Shared by all folders, unlike the panels. Whoever changes it must move the surface in the
   * stored panels too, as `moveContextSurfaceToZone` does.
   */
  contextSurfaceZones: ContextSurfaceZones
  /** Ids of rail surfaces, as the user ordered them. */
  contextRailOrder: string[]
  /**
   * Holds an id at most once when changed through `setContextRailSurfaceVisible`, which removes
   * the id before it adds it.
   */
  contextRailHiddenSurfaces: string[]
  /** The files surface shows its editor, its tree, or both. */
  contextEditorVisible: boolean
  contextEditorTreeVisible: boolean
  /**
   * In pixels. Its setter keeps it within `treeWidth`.
   */
  contextEditorTreeWidth: number
}

const initialContextPanelFields: ContextPanelFields = {
  contextPanelByDirectory: {},
  contextSurfaceZones: {},
  contextRailOrder: [],
  contextRailHiddenSurfaces: [],
  contextEditorVisible: true,
  contextEditorTreeVisible: true,
  contextEditorTreeWidth: 240,
}

/**
 * `key` tells items apart and decides which tab is used, while `url` is only what that tab shows.
 * Two calls with the same key therefore get the same tab id, even when their addresses differ.
 */
export type TrackerItem = { url: string; key: string; label?: string; targetDirectory?: string | null }

export type ContextPanelActions = {
  /** What a rail button does: shows the surface, or closes its zone when it is shown already. */
  toggleContextSurface(directory: string, mode: ContextSurfaceMode): void
  /** Shows the surface and never closes it. */
  showContextSurface(directory: string, mode: ContextSurfaceMode): void
  /**
   * `reveal` counts as true when it is left out or undefined.
   */
  openContextPanelTab(directory: string, input: ContextPanelTabInput, options?: { reveal?: boolean }): void
  setActiveContextPanelTab(directory: string, tabId: string): void
  reorderContextPanelTabs(directory: string, movedId: string, targetId: string): void
  /**
   * Tabs with unsaved text close only after the files room has settled it, so they may still be
   * there when this returns. The list of pull requests is left open.
   */
  closeContextPanelTabs(directory: string, tabIds: string[]): void
  closeContextPanelTab(directory: string, tabId: string): void
  closeContextFile(directory: string, path: string): void

  closeContextZone(directory: string, zone: ContextZone): void
  /** The right zone. */
  closeContextPanel(directory: string): void
  toggleContextPanelExpanded(directory: string, zone: ContextZone): void
  /** Docks the surface there for every folder. */
  moveContextSurfaceToZone(mode: ContextSurfaceMode, zone: ContextZone): void
  /**
   * A size belongs to one surface in one folder, so the same surface can be wider elsewhere.
   */
  setContextSurfaceWidth(directory: string, mode: ContextSurfaceMode, pixels: number): void
  setContextSurfaceHeight(directory: string, mode: ContextSurfaceMode, pixels: number): void
  setContextRailSurfaceVisible(surfaceId: string, isVisible: boolean): void

  /** `preview`: the next previewed file takes this one's place. */
  openContextFile(directory: string, path: string, options?: { preview?: boolean; heading?: string }): void
  /** Line and column count from 1. */
  openContextFileAtLine(directory: string, path: string, line: number, column?: number): void
  moveContextFilePaths(directory: string, from: string, to: string): void
  /** `folder`: whose changes are shown, when that is not the panel's own. */
  openContextDiff(directory: string, path: string, folder?: string, options?: { scope?: 'staged' | 'turn'; answer?: string }): void
  openContextOverview(directory: string): void
  openProjectKnowledgePlan(directory: string, projectRef: string, planId: string, options?: { label?: string; reveal?: boolean }): void
  /** Answers the tab's id; null without a folder or an address. */
  openTrackerItem(directory: string, item: TrackerItem): string | null
  /** `machine`: a folder of the program that serves the page. An isolated space has another "localhost" than the chat beside it. */
  openContextPreview(directory: string, url: string, machine?: string): void
  /** A tab of the agent's own. It stays behind what the user looks at unless it is to be revealed, and only other agents' tabs make room for it. */
  openAgentBrowserTab(directory: string, url: string, sessionId: string | null, options?: { reveal?: boolean }): string | null
  /** Remembers where the tab's page has gone. */
  setBrowserTabAddress(directory: string, tabId: string, url: string): void
}

export type ContextPanelSlice = ContextPanelFields & Setters<ContextPanelFields> & ContextPanelActions

/**
 * The two window fields are included so that a tab and the place to go to in it can be written in
 * a single update.
 */
type Fields = ContextPanelFields & Pick<WindowFields, 'pendingFileNavigation' | 'pendingDiff'>
/**
 * Gets a normalized panel and must not alter it. Handing back the same object means that nothing
 * has changed.
 */
type PanelChange = (panel: ContextPanelState, zones: ContextSurfaceZones) => ContextPanelState

export function createContextPanelSlice(change: Change<Fields>, get: () => ContextPanelFields & ContextPanelActions): ContextPanelSlice {
  // Undefined for a folder that has no panel yet. This is the panel as stored, without the
  // normalizing that `changePanel` does.
  const getPanel = (directory: string) => get().contextPanelByDirectory[keyOf(directory)]

  /** `also`: what else changes with the panel, in the same step. */
  const changePanel = (
    directory: string,
    apply: PanelChange,
    also: (panel: ContextPanelState, zones: ContextSurfaceZones) => Partial<Fields> = () => ({}),
  ) => {
    const key = keyOf(directory)
    // The other fields in `also` aren't written either when there is no folder.
    if (!key) return
    change((state) => {
      // Read inside the update, so that the change builds on the newest state and not on what the
      // caller saw earlier.
      const before = state.contextPanelByDirectory[key]
      // A stored panel may have lost the tabs of an open zone.
      const known = before ? normalizePanel(before, state.contextSurfaceZones) : createContextPanel()
      const panel = apply(known, state.contextSurfaceZones)
      // Gets the panel after the change, so it can decide by what is shown now.
      const others = also(panel, state.contextSurfaceZones)
      // A folder without a panel gets one only once there is a tab in it: closing a zone there,
      // for example, stores nothing. Compared is the stored object, so a panel that normalizing
      // has repaired is written even if `apply` left it alone.
      if (panel !== before && (before || panel.tabs.length > 0)) {
        return { ...others, contextPanelByDirectory: limitPanels({ ...state.contextPanelByDirectory, [key]: panel }) }
      }
      // The panel stays as it is, but the other fields may not. Handing back `state` itself when
      // they are equal tells that nothing has changed. A newly made object, such as a pending
      // diff, always counts as a change.
      const isChange = Object.entries(others).some(([field, value]) => state[field as keyof Fields] !== value)
      return isChange ? others : state
    })
  }

  const openPanelTab = (directory: string, given: ContextPanelTabInput, reveal: boolean, also: Partial<Fields> = {}) => {
    const input = seenFrom(directory, given)
    // A file that is to be seen needs the editor, which the user may have hidden. A tab opened in
    // the background, or one without a path, leaves the editor as it is.
    const isShowingFile = reveal && input.mode === 'file' && Boolean(input.targetPath?.trim())
    changePanel(
      directory,
      (panel, zones) => openTab(panel, input, zones, { reveal, isProtected: isUnsavedIn(directory) }),
      () => ({ ...also, ...(isShowingFile && { contextEditorVisible: true }) }),
    )
  }

  // Closes without asking. Unsaved text must have been settled before, as the files room forgets
  // these files at the end.
  const closeNow = (directory: string, tabs: ContextPanelTab[]) => {
    changePanel(
      directory,
      (panel, zones) =>
        closeTabs(
          panel,
          tabs.map((tab) => tab.id),
          zones,
        ),
      showTreeWithoutFile,
    )
    // Only after the tabs are gone, and only for tabs that show a file. Without a files room there
    // is nothing to forget.
    const paths = tabs.filter(isFileTab).map((tab) => tab.targetPath)
    if (paths.length > 0) getContextFilesRoom()?.forgetFiles(normalizePath(directory), paths)
  }

  return {
    ...initialContextPanelFields,
    ...createSetters(initialContextPanelFields, change),
    // Must come after the generated setters, as it replaces the one that knows no limits.
    setContextEditorTreeWidth: (pixels) => change({ contextEditorTreeWidth: limitTreeWidth(pixels) }),

    toggleContextSurface: (directory, mode) =>
      changePanel(
        directory,
        (panel, zones) => {
          const options = { isProtected: isUnsavedIn(directory), hasLiveProjectAction: hasLiveProjectActionTerminal }
          return toggleSurface(panel, mode, zones, options)
        },
        (panel, zones) => {
          // The press may just as well have closed the surface, and then tree and editor stay as
          // they were.
          if (mode !== 'file' || !isSurfaceShown(panel, zones, mode)) return {}
          const shown = getActiveZoneTab(panel, zones, zoneOfSurface(zones, mode))
          // The tree always comes back with the files surface. The editor does so only if a file
          // is the active tab, since it would have nothing to show otherwise.
          return { contextEditorTreeVisible: true, ...(shown && isFileTab(shown) && { contextEditorVisible: true }) }
        },
      ),
    showContextSurface(directory, mode) {
      // Toggling a surface that is shown would close its zone, hence the check before it.
      if (!isSurfaceShown(getPanel(directory), get().contextSurfaceZones, mode)) get().toggleContextSurface(directory, mode)
    },

    openContextPanelTab: (directory, input, { reveal = true } = {}) => openPanelTab(directory, input, reveal),
    setActiveContextPanelTab(directory, tabId) {
      const tab = getPanel(directory)?.tabs.find((candidate) => candidate.id === tabId)
      // The tab may have been closed since the caller learned of its id.
      if (!tab) return
      const also = isFileTab(tab) ? { contextEditorVisible: true } : {}
      changePanel(
        directory,
        (panel, zones) => focusTab(panel, tabId, zones),
        () => also,
      )
    },
    reorderContextPanelTabs: (directory, movedId, targetId) => changePanel(directory, (panel) => reorderTabs(panel, movedId, targetId)),

    closeContextPanelTabs(directory, tabIds) {
      const ids = tabIds.map((id) => id.trim())
      // Ids without a tab drop out here, and so does the list of pull requests, which stays for
      // the items opened beside it.
      const tabs = getPanel(directory)?.tabs.filter((tab) => ids.includes(tab.id) && !isPullRequestListTab(tab)) ?? []
      if (tabs.length === 0) return
      // `flatMap` with an empty list leaves out tabs without a path.
      const unsaved = tabs.filter(isUnsavedIn(directory)).flatMap((tab) => tab.targetPath ?? [])
      const room = getContextFilesRoom()
      if (unsaved.length === 0 || !room) return closeNow(directory, tabs)
      // The tabs stay open until the answer is there. They also stay when it is no or when saving
      // fails, so that no text is lost.
      room.settleUnsavedText(normalizePath(directory), unsaved).then(
        (mayClose) => mayClose && closeNow(directory, tabs),
        (error: unknown) => console.error('Failed to save files before closing them:', error),
      )
    },
    closeContextPanelTab: (directory, tabId) => get().closeContextPanelTabs(directory, [tabId]),
    closeContextFile(directory, path) {
      const target = normalizePath(path)
      const tab = getPanel(directory)?.tabs.find((candidate) => isFileTab(candidate) && normalizePath(candidate.targetPath) === target)
      // Goes through the action and not through `closeNow`, so that unsaved text is asked about
      // here too.
      if (tab) get().closeContextPanelTabs(directory, [tab.id])
    },

    closeContextZone: (directory, zone) => changePanel(directory, (panel) => closeZone(panel, zone)),
    closeContextPanel: (directory) => get().closeContextZone(directory, 'right'),
    toggleContextPanelExpanded: (directory, zone) => changePanel(directory, (panel) => toggleZoneExpanded(panel, zone)),
    moveContextSurfaceToZone: (mode, zone) =>
      change((state) => {
        // Taken from the old zones, since `moveSurface` has to know where the surface is coming
        // from.
        const from = zoneOfSurface(state.contextSurfaceZones, mode)
        if (from === zone) return state
        const zones = withSurfaceZone(state.contextSurfaceZones, mode, zone)
        // Panels of folders that aren't on screen move as well. Zones and panels are written
        // together, or a panel would for a moment have its tabs in a zone that they no longer
        // belong to.
        const panels = Object.entries(state.contextPanelByDirectory).map(
          ([key, panel]) => [key, moveSurface(panel, mode, from, zone, zones)] as const,
        )
        return { contextSurfaceZones: zones, contextPanelByDirectory: Object.fromEntries(panels) }
      }),
    setContextSurfaceWidth: (directory, mode, pixels) =>
      changePanel(directory, (panel) => {
        const width = limitSurfaceSize(pixels, surfaceWidthLimits)
        // `touchedAt` is renewed, so the panel counts as used just now. `uncover` in
        // `show-chat.ts` leaves a panel alone that was touched after the user went to the chat.
        return { ...panel, widthByMode: withLatest(panel.widthByMode, mode, width), touchedAt: Date.now() }
      }),
    setContextSurfaceHeight: (directory, mode, pixels) =>
      changePanel(directory, (panel) => {
        const height = limitSurfaceSize(pixels, surfaceHeightLimits)
        return { ...panel, heightByMode: withLatest(panel.heightByMode, mode, height), touchedAt: Date.now() }
      }),
    setContextRailSurfaceVisible: (surfaceId, isVisible) =>
      change((state) => {
        // Removed first in both cases: hiding a surface twice leaves one entry, and showing one
        // that isn't hidden does no harm.
        const others = state.contextRailHiddenSurfaces.filter((id) => id !== surfaceId)
        return { contextRailHiddenSurfaces: isVisible ? others : [...others, surfaceId] }
      }),

    openContextFile(directory, path, { preview = false, heading } = {}) {
      const target = normalizePath(path)
      if (!target) return
      const files = getPanel(directory)?.tabs.filter(isFileTab) ?? []
      // Looked up before the new file opens, as its tab may be gone afterwards. The same file
      // opened again is no replacement.
      const replaced = preview && files.find((tab) => tab.preview && normalizePath(tab.targetPath) !== target)
      get().openContextPanelTab(directory, { mode: 'file', targetPath: target, preview })
      if (heading) change({ pendingFileNavigation: { path: target, heading } })
      // Asks what has really happened, because the former preview may have kept its tab. Its file
      // is forgotten only if the tab is gone.
      const isGone = replaced && !getPanel(directory)?.tabs.some((tab) => tab.id === replaced.id)
      if (isGone) getContextFilesRoom()?.forgetFiles(normalizePath(directory), [replaced.targetPath])
    },
    openContextFileAtLine(directory, path, line, column = 1) {
      const target = normalizePath(path)
      if (!target) return
      const place = { path: target, line: Math.max(1, line), column: Math.max(1, column) }
      // The place is written in the same update as the tab, so the editor never appears without
      // knowing where to go.
      openPanelTab(directory, { mode: 'file', targetPath: target }, true, { pendingFileNavigation: place })
    },
    moveContextFilePaths: (directory, from, to) => changePanel(directory, (panel) => moveFilePaths(panel, from, to)),

    openContextDiff(directory, path, folder = directory, options = {}) {
      openPanelTab(directory, { mode: 'diff', targetPath: path, targetDirectory: folder }, true, {
        pendingDiff: { directory, path, ...options },
      })
    },
    openContextOverview: (directory) => get().openContextPanelTab(directory, { mode: 'context' }),
    // `reveal` may be undefined here, and `openContextPanelTab` then takes it as true.
    openProjectKnowledgePlan: (directory, projectRef, planId, { label, reveal } = {}) =>
      get().openContextPanelTab(directory, { mode: 'notes', dedupeKey: planTabKey(projectRef, planId), label }, { reveal }),
    openTrackerItem(directory, { url, key, label, targetDirectory }) {
      const targetPath = url.trim()
      if (!keyOf(directory) || !targetPath) return null
      const dedupeKey = `tracker:${key}`
      // Called here because this action uses `openTab` directly and so passes by `openPanelTab`,
      // which would have done it.
      const item = seenFrom(directory, { mode: 'pr', targetPath, dedupeKey, label, targetDirectory })
      changePanel(directory, (panel, zones) => {
        // The list is added unseen and before the item, so that an item never stands without it.
        // Both go into one update.
        const listed = panel.tabs.some(isPullRequestListTab) ? panel : openTab(panel, { mode: 'pr' }, zones, { reveal: false })
        return openTab(listed, item, zones)
      })
      // Worked out from the key and not read from the panel. It matches the tab because both come
      // from the same mode and `dedupeKey`.
      return contextTabId('pr', dedupeKey)
    },

    openContextPreview(directory, url, machine = directory) {
      const address = normalizePreviewUrl(url)
      if (address === 'about:blank' || !keyOf(directory)) return
      const spaceId = spaceIdOfDirectory(machine)
      // Compares the spaces and not the folders: another folder of the same space reaches the same
      // "localhost".
      const isElsewhere = spaceId !== spaceIdOfDirectory(directory)
      // The same address in two spaces means two pages and needs two tabs. For a machine in space
      // `s1` the key is `s1`, a blank and the address. For one outside any space it starts with
      // the blank, which still sets it apart from the panel's own.
      const dedupeKey = isElsewhere ? `${spaceId ?? ''} ${address}` : address
      const hasTab = (id: string) => getPanel(directory)?.tabs.some((tab) => tab.id === id) ?? false
      // Comes before the tab is opened, so `hasTab` can still tell a tab that was there from a new
      // one, if it is asked during this call.
      requestBrowserNavigation(keyOf(directory), dedupeKey, { url: address }, hasTab)
      get().openContextPanelTab(directory, {
        mode: 'browser',
        targetPath: address,
        dedupeKey,
        targetDirectory: isElsewhere ? machine : null,
      })
    },
    openAgentBrowserTab(directory, url, sessionId, { reveal = false } = {}) {
      if (!keyOf(directory)) return null
      // Random, so that two agents, or one agent twice, get separate tabs even for the same
      // address.
      const dedupeKey = `agent-${Math.random().toString(36).slice(2)}`
      const tab = { mode: 'browser', targetPath: url && normalizePreviewUrl(url), dedupeKey, ownerSessionId: sessionId } as const
      // Tabs without an owning session are the user's and must not make room for an agent's.
      const isProtected = ({ ownerSessionId }: ContextPanelTab) => ownerSessionId === null
      changePanel(directory, (panel, zones) => openTab(panel, tab, zones, { reveal, isProtected }))
      return contextTabId('browser', dedupeKey)
    },
    setBrowserTabAddress: (directory, tabId, url) => changePanel(directory, (panel) => setTabTarget(panel, tabId, url)),
  }
}

/** The files surface without a file would be empty if its tree were hidden, too. */
function showTreeWithoutFile(panel: ContextPanelState, zones: ContextSurfaceZones): Partial<ContextPanelFields> {
  const shown = getActiveZoneTab(panel, zones, zoneOfSurface(zones, 'file'))
  // Only when the surface is on screen with the file browser as its active tab. Otherwise the
  // user's choice to hide the tree stands.
  const isTreeAlone = shown !== null && isFileBrowserTab(shown) && isSurfaceShown(panel, zones, 'file')
  return isTreeAlone ? { contextEditorTreeVisible: true } : {}
}

/**
 * In pixels.
 */
export const treeWidth = { least: 200, most: 480 }

export function limitTreeWidth(pixels: number): number {
  // 239.6 becomes 240 and 1000 becomes 480. What is not a number turns into 0 and so into the
  // least width, 200.
  return Math.min(treeWidth.most, Math.max(treeWidth.least, Math.round(pixels) || 0))
}

/** The size given last comes last. */
function withLatest(sizes: SurfaceSizes, mode: ContextSurfaceMode, size: number): SurfaceSizes {
  // Taken out first, because a key that is already in an object keeps its old position when it is
  // set again.
  const { [mode]: _former, ...others } = sizes
  return { ...others, [mode]: size }
}

function keyOf(directory: string): string {
  // The one way from a folder to its key in this slice, so that blanks around a path don't lead to
  // a second panel. Callers treat an empty key as no folder.
  return contextPanelDirectoryKey(directory.trim())
}

/** A folder that is the panel's own need not be named. A chat always names its folder. */
function seenFrom(directory: string, input: ContextPanelTabInput): ContextPanelTabInput {
  // Compares keys, not spellings, so two spellings with one key count as the same folder.
  const isOwn = input.mode !== 'chat' && keyOf(input.targetDirectory ?? '') === keyOf(directory)
  return isOwn ? { ...input, targetDirectory: null } : input
}

export function isUnsavedIn(directory: string): (tab: ContextPanelTab) => boolean {
  // The room is looked up once, when the test is made, but asked anew for each tab. Without a room
  // no tab counts as unsaved.
  const room = getContextFilesRoom()
  return (tab) => room !== null && isFileTab(tab) && room.hasUnsavedText(normalizePath(directory), tab.targetPath)
}

// ---- plans, which the notes surface shows in tabs of their own

function planTabKey(projectRef: string, planId: string): string {
  // Both parts are encoded so that a colon in them can't be taken for the separator: `a:b` and
  // `p1` give `plan:a%3Ab:p1`, which `readPlanOfTab` splits into exactly three parts.
  return `plan:${encodeURIComponent(projectRef)}:${encodeURIComponent(planId)}`
}

/** The plan that a notes tab shows; null for the notes themselves. */
export function readPlanOfTab(tab: ContextPanelTab): { projectRef: string; planId: string } | null {
  const [kind, projectRef, planId] = tab.dedupeKey.split(':')
  // A key with a part missing or empty counts as no plan. The mode is checked as well, since the
  // key alone doesn't tell which surface the tab belongs to.
  if (tab.mode !== 'notes' || kind !== 'plan' || !projectRef || !planId) return null
  return { projectRef: decodeURIComponent(projectRef), planId: decodeURIComponent(planId) }
}
