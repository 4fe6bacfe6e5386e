import { isRecord } from '../../lib/is-record'
import { normalizeCandidatePath } from '../../lib/paths'
import { isVSCodeWebView } from '../../runtime/platform'
import { isContextSurfaceMode, type ContextSurfaceMode } from './context-surfaces'

// The tabs of a context panel: what makes two openings the same tab, and which tabs go when there are too many.

const diffScopes = ['working', 'staged', 'turn', 'branch', 'commit', 'pr'] as const
export type DiffScope = (typeof diffScopes)[number]

export type ContextPanelTab = {
  /** Names the tab in its panel: the mode alone, or the mode, a colon and the `dedupeKey`. */
  id: string
  mode: ContextSurfaceMode
  /** A file, the address of a page, pull request or tracked item, or the file that a diff shows. */
  targetPath: string | null
  /** The folder the tab works on when it is not the panel's own. */
  targetDirectory: string | null
  /** Two openings with the same key are the same tab. */
  dedupeKey: string
  label: string | null
  /** Shown for a chat whose session has no title yet. */
  sessionTitleFallback: string | null
  readOnly: boolean
  stagedDiff: boolean
  diffScope: DiffScope | null
  /** A file that the next previewed file replaces. */
  preview: boolean
  /** The session whose agent opened this browser tab. */
  ownerSessionId: string | null
  /** When the tab was last opened or focused. */
  touchedAt: number
}

export type ContextPanelTabInput = Partial<Omit<ContextPanelTab, 'id' | 'mode' | 'touchedAt'>> & { mode: ContextSurfaceMode }

/** Files are cheap, and nobody wants to find one closed. */
const mostTabsOf = (mode: ContextSurfaceMode) => (mode === 'file' ? 50 : 12)
const longestLabel = 120

const modesWithDirectory: readonly ContextSurfaceMode[] = ['terminal', 'chat', 'pr', 'diff', 'walkthrough', 'browser']
const modesKnownByTarget: readonly ContextSurfaceMode[] = ['file', 'browser', 'pr']

function canTargetDirectory(mode: ContextSurfaceMode): boolean {
  return modesWithDirectory.includes(mode)
}

const sessionPrefix = 'session:'

/** The session that a chat tab shows. */
export function sessionIdOfTab({ mode, dedupeKey }: ContextPanelTab): string | null {
  return mode === 'chat' && dedupeKey.startsWith(sessionPrefix) ? dedupeKey.slice(sessionPrefix.length) || null : null
}

// ---- making tabs

export function chatTabInput(sessionId: string): ContextPanelTabInput {
  return { mode: 'chat', dedupeKey: sessionPrefix + sessionId }
}

export function createContextTab(input: ContextPanelTabInput, touchedAt = Date.now()): ContextPanelTab {
  const { mode } = input
  const targetPath = trimmed(input.targetPath)?.replaceAll('\\', '/') ?? null
  const dedupeKey = dedupeKeyOf(mode, trimmed(input.dedupeKey), targetPath)
  const stagedDiff = input.stagedDiff === true
  const scope = diffScopes.find((known) => known === input.diffScope)
  return {
    id: contextTabId(mode, dedupeKey),
    mode,
    targetPath,
    targetDirectory: canTargetDirectory(mode) ? normalizeCandidatePath(input.targetDirectory) : null,
    dedupeKey,
    label: trimmed(input.label)?.slice(0, longestLabel) ?? null,
    sessionTitleFallback: trimmed(input.sessionTitleFallback)?.slice(0, longestLabel) ?? null,
    readOnly: input.readOnly === true,
    stagedDiff,
    diffScope: scope ?? (stagedDiff ? 'staged' : null),
    preview: mode === 'file' && input.preview === true,
    ownerSessionId: mode === 'browser' ? trimmed(input.ownerSessionId) : null,
    touchedAt,
  }
}

export function contextTabId(mode: ContextSurfaceMode, dedupeKey: string): string {
  return dedupeKey === mode ? mode : `${mode}:${dedupeKey}`
}

/** A panel has one diff tab, whatever it shows. */
function dedupeKeyOf(mode: ContextSurfaceMode, given: string | null, targetPath: string | null): string {
  if (mode === 'diff') return mode
  return given ?? (modesKnownByTarget.includes(mode) ? targetPath : null) ?? mode
}

/** Anything but a text counts as missing: stored values pass here, too. */
function trimmed(value: unknown): string | null {
  return typeof value === 'string' ? value.trim() || null : null
}

/** Rebuilds stored tabs; what is no tab is dropped, and so are later tabs with the id of an earlier one. */
export function readStoredTabs(value: unknown): ContextPanelTab[] {
  if (!Array.isArray(value)) return []
  const tabs = new Map<string, ContextPanelTab>()
  for (const stored of value as unknown[]) {
    if (!isRecord(stored) || !isContextSurfaceMode(stored.mode)) continue
    // An editor shows no pages of its own.
    if (stored.mode === 'browser' && isVSCodeWebView()) continue
    const tab = createContextTab(stored as ContextPanelTabInput, readTime(stored.touchedAt))
    if (!tabs.has(tab.id)) tabs.set(tab.id, tab)
  }
  return [...tabs.values()]
}

export function readTime(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) ? value : Date.now()
}

// ---- telling tabs apart

export function isFileTab(tab: ContextPanelTab): tab is ContextPanelTab & { targetPath: string } {
  return tab.mode === 'file' && tab.targetPath !== null
}

/** The file tab without a file: it shows the tree alone. */
export function isFileBrowserTab(tab: ContextPanelTab): boolean {
  return tab.mode === 'file' && tab.targetPath === null
}

/** The list of pull requests, which is never closed: items open beside it. */
export function isPullRequestListTab(tab: ContextPanelTab): boolean {
  return tab.mode === 'pr' && tab.targetPath === null
}

/** Of equally old tabs the later one. */
export function newestTab(tabs: ContextPanelTab[]): ContextPanelTab | null {
  return tabs.reduce<ContextPanelTab | null>((newest, tab) => (newest && newest.touchedAt > tab.touchedAt ? newest : tab), null)
}

/** Drops the oldest tabs of each mode that has too many. A protected tab stays. */
export function limitTabsPerMode(tabs: ContextPanelTab[], isProtected: (tab: ContextPanelTab) => boolean): ContextPanelTab[] {
  const dropped = new Set<ContextPanelTab>()
  for (const mode of new Set(tabs.map((tab) => tab.mode))) {
    const ofMode = tabs.filter((tab) => tab.mode === mode)
    const limit = mostTabsOf(mode)
    if (ofMode.length <= limit) continue
    ofMode
      .filter((tab) => !isPullRequestListTab(tab) && !isProtected(tab))
      .toSorted((left, right) => left.touchedAt - right.touchedAt)
      .slice(0, ofMode.length - limit)
      .forEach((tab) => dropped.add(tab))
  }
  return dropped.size === 0 ? tabs : tabs.filter((tab) => !dropped.has(tab))
}
