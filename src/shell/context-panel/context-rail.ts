/*
 * Works out which surfaces the rail offers and in what order. A fixed table of built-in surfaces
 * is joined with those of extensions and arranged by the user's list of ids. The result is then
 * filtered by what the user hid and by what the editor, screen width, open tabs and source control
 * allow. The answer depends on the arguments and the table alone; no state is kept between calls.
 */
import type { TranslationKey } from '../../i18n/translate'
import type { IconName } from '../../ui/icons/icon-sprite'
import type { ContextPanelTab } from './context-panel-tabs'
import { isPluginSurfaceMode, type BuiltInSurfaceMode, type ContextSurfaceMode } from './context-surfaces'

// The surfaces that the context rail offers, and in which order.

export type ContextRailSurface = {
  id: string
  mode: ContextSurfaceMode
  icon: IconName
  /** An image in the icon's place. */
  iconSrc?: string
  /** Text of its own, for surfaces without a key in the dictionary. */
  label?: string
  labelKey?: TranslationKey
  descriptionKey?: TranslationKey
  /**
   * With 'has-content' a surface is offered only while a tab of its mode is open. The modes
   * 'walkthrough' and 'pr' are decided in `isAvailable` before this value is read.
   */
  availability: 'always' | 'has-content'
}

type BuiltInId = 'context' | 'git' | 'pr' | 'diff' | 'walkthrough' | 'editor' | 'terminal' | 'notes' | 'browser' | 'chat'

function surface(
  id: BuiltInId,
  mode: BuiltInSurfaceMode,
  icon: IconName,
  labelKey: TranslationKey,
): ContextRailSurface & { labelKey: TranslationKey } {
  const availability = mode === 'chat' ? 'has-content' : 'always'
  // The description key is built from the id, not the mode: the row with id 'editor' and mode
  // 'file' gets `contextRail.surface.editor.description`.
  return { id, mode, icon, labelKey, descriptionKey: `contextRail.surface.${id}.description`, availability }
}

export const contextRailSurfaces = [
  surface('context', 'context', 'donut-chart-fill', 'contextPanel.mode.context'),
  surface('git', 'git', 'git-branch', 'layout.rightSidebar.git'),
  surface('pr', 'pr', 'git-pull-request', 'contextPanel.mode.pr'),
  surface('diff', 'diff', 'arrow-left-right', 'contextPanel.mode.diff'),
  surface('walkthrough', 'walkthrough', 'route', 'contextPanel.mode.walkthrough'),
  surface('editor', 'file', 'file-edit', 'contextPanel.mode.files'),
  surface('terminal', 'terminal', 'terminal-box', 'layout.mainTab.terminal'),
  surface('notes', 'notes', 'book-marked', 'contextRail.surface.notes'),
  surface('browser', 'browser', 'global', 'contextPanel.mode.browser'),
  surface('chat', 'chat', 'chat-4', 'contextPanel.mode.chat'),
]

export const narrowestForWalkthrough = 768

/** The user's order first, then all others as in the table. `extras`: surfaces of extensions. */
export function railSurfacesInOrder(order: readonly string[], extras: readonly ContextRailSurface[] = []): ContextRailSurface[] {
  const surfaces: ContextRailSurface[] = [...contextRailSurfaces, ...extras]
  // The set keeps the first of repeated ids, and an id that no surface has adds nothing, so a
  // stored order may still name an extension that is gone.
  const chosen = [...new Set(order)].flatMap((id) => surfaces.find((candidate) => candidate.id === id) ?? [])
  return [...chosen, ...surfaces.filter((candidate) => !chosen.includes(candidate))]
}

export type RailFacts = {
  railOrder: readonly string[]
  extras?: readonly ContextRailSurface[]
  hiddenSurfaces: readonly string[]
  isVSCode: boolean
  screenWidth: number
  /** The tabs of the folder's panel. */
  tabs: readonly ContextPanelTab[]
  sourceControlConnected: boolean
}

export function visibleRailSurfaces(facts: RailFacts): ContextRailSurface[] {
  return railSurfacesInOrder(facts.railOrder, facts.extras).filter(
    (candidate) => !facts.hiddenSurfaces.includes(candidate.id) && isAvailable(candidate, facts),
  )
}

function isAvailable({ mode, availability }: ContextRailSurface, facts: RailFacts): boolean {
  const { isVSCode, tabs } = facts
  // Must come before the width test, or a wide screen would bring the walkthrough back inside the
  // editor.
  if (isVSCode && (isPluginSurfaceMode(mode) || mode === 'browser' || mode === 'walkthrough')) return false
  if (mode === 'walkthrough') return facts.screenWidth >= narrowestForWalkthrough
  // Without source control, an open pull request tab counts only if its `targetPath` is not null.
  if (mode === 'pr') return facts.sourceControlConnected || tabs.some((tab) => tab.mode === 'pr' && tab.targetPath !== null)
  return availability === 'always' || tabs.some((tab) => tab.mode === mode)
}
