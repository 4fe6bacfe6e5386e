/*
 * Draws the bar of a zone: the tab strip, an empty slot for the controls of the surface in front,
 * and the buttons to expand and close. useTabItems turns the panel's tabs into items for the
 * strip. The strip reports back by tab id, and the handlers look up the mode that belongs to it.
 * Changes go to the UI store under the folder, and their result returns through the view prop.
 */
import { useCallback, useMemo, type CSSProperties, type MouseEvent } from 'react'
import { useGitStore } from '../../../git/state/git-store'
import { useShownRepository } from '../../../git/state/nested-repositories'
import { currentBranchOf } from '../../../git/state/read-branch'
import { useI18n } from '../../../i18n/i18n-provider'
import { disambiguateFileNames } from '../../../lib/disambiguate-file-names'
import { askForFocusAfterPress } from '../../../shell/awaited-focus'
import { pullLabel, useBranchPull } from '../../../shell/branch-pulls'
import { sessionIdOfTab, isFileTab, isPullRequestListTab, type ContextPanelTab } from '../../../shell/context-panel/context-panel-tabs'
import type { ContextZone } from '../../../shell/context-panel/context-surfaces'
import { useUIStore } from '../../../shell/ui-store'
import { IconButton } from '../../../ui/icon-button'
import type { SortableTabItem } from '../../../ui/tabs/sortable-tab-item'
import { SortableTabsStrip } from '../../../ui/tabs/sortable-tab-strip'
import { useCoveredCorners } from '../../layout/covered-corners'
import { startSurfaceDrag } from '../dragging/surface-drag'
import { contextTabIcon } from './context-tab-icon'
import { ContextTabMenu } from './context-tab-menu'
import { contextTabTitle, useChatTabSessionTitles } from './context-tab-title'
import { setZoneElement } from './zone-elements-store'
import { leaveSurface } from './zone-keys'
import type { ZoneView } from './zone-view'

type ContextZoneHeaderProps = { zone: ContextZone; directory: string; view: ZoneView }

export function ContextZoneHeader({ zone, directory, view }: ContextZoneHeaderProps) {
  const { t } = useI18n()
  const { activeTab, isExpanded } = view
  // On phones the bar of panels lies in sight, and the tabs are those of the one that is shown.
  const isPhone = useUIStore((state) => state.isMobile)
  // With two file tabs and a diff tab, and a file in front, a phone shows the two files. The
  // filter makes a new array, so without the memo the items would be built anew at each render.
  const tabs = useMemo(
    () => (isPhone ? view.tabs.filter(({ mode }) => mode === activeTab?.mode) : view.tabs),
    [isPhone, view.tabs, activeTab?.mode],
  )
  const items = useTabItems(tabs, directory)
  // Taken without a subscription: the bar only calls these actions and need not render for them.
  const { setActiveContextPanelTab, reorderContextPanelTabs, closeContextPanelTab, closeContextZone, toggleContextPanelExpanded } =
    useUIStore.getState()
  // The surface in front gets this element through ContextZoneContainer. The callback is kept for
  // the same reason as that of the zone's body: a new one would empty the slot for a moment.
  const setHeaderSlot = useCallback((element: HTMLElement | null) => setZoneElement('headerSlot', zone, element), [zone])
  const { start, end } = useCoveredCorners()
  const style = { '--covered-start': `${start}px`, '--covered-end': `${end}px` } as CSSProperties
  // Gives undefined for an id that is not among the shown tabs. The handlers below then start no
  // drag and show no menu.
  const tabOf = (id: string) => tabs.find((tab) => tab.id === id)

  return (
    <header className="mv-zone-header" data-single-tab={tabs.length === 1 || undefined} style={style}>
      <SortableTabsStrip
        className="h-full grow"
        items={items}
        activeId={activeTab?.id}
        onSelect={(id) => {
          // The switch comes before the request for focus, since a surface that is not in front is
          // inert and can't take it.
          setActiveContextPanelTab(directory, id)
          askForFocusAfterPress(tabOf(id)?.mode)
        }}
        onClose={(id) => closeContextPanelTab(directory, id)}
        onReorder={(id, overId) => reorderContextPanelTabs(directory, id, overId)}
        onTabDragOut={(id, isOutside) => {
          const mode = tabOf(id)?.mode
          const label = items.find((item) => item.id === id)?.label ?? ''
          // The tabId ties the drag to this one tab. Null means that there is nothing to drag.
          return mode ? startSurfaceDrag({ mode, tabId: id, label, from: zone }, directory, isOutside) : null
        }}
        tabContextMenu={(info) => {
          const mode = tabOf(info.id)?.mode
          return mode && <ContextTabMenu {...info} directory={directory} mode={mode} />
        }}
      />
      <div ref={setHeaderSlot} className="mv-touch-buttons flex shrink-0 items-center gap-1 empty:hidden pointer-coarse:gap-0" />
      <div className="mv-touch-buttons flex shrink-0 items-center">
        <IconButton
          className="@max-[680px]/workspace:hidden"
          icon={isExpanded ? 'fullscreen-exit' : 'fullscreen'}
          label={t(isExpanded ? 'contextPanel.actions.restore' : 'contextPanel.actions.expand')}
          onMouseDown={keepFocusInZone}
          onClick={() => toggleContextPanelExpanded(directory, zone)}
        />
        <IconButton
          icon="close"
          label={t('contextPanel.actions.close')}
          onClick={({ detail }) => {
            closeContextZone(directory, zone)
            // A click that comes from Enter or Space has a detail of 0, one by mouse counts from
            // 1.
            const isByKey = detail === 0
            // activeTab is still the one from before the closing, as this render captured it.
            if (isByKey && activeTab) leaveSurface(activeTab.mode)
          }}
        />
      </div>
    </header>
  )
}

/** Whoever works in the panel goes on typing there. */
function keepFocusInZone(event: MouseEvent<HTMLElement>): void {
  // Without its default action, the press does not move the focus to the button, yet the click
  // still comes. If the focus is elsewhere, the press works as usual.
  if (event.currentTarget.closest('.mv-zone')?.contains(document.activeElement)) event.preventDefault()
}

function useTabItems(tabs: readonly ContextPanelTab[], directory: string): SortableTabItem[] {
  const { t } = useI18n()
  const repository = useShownRepository(directory)
  const branch = useGitStore(({ directories }) => currentBranchOf(directories.get(repository)))
  // The repository is passed on only if one of the tabs lists pull requests.
  const pull = useBranchPull(tabs.some(isPullRequestListTab) ? repository : null, branch)
  // Beside the changes of another one, its tab says which it leads to.
  const ownPull = pull && t('walkthrough.target.pull', { provider: pull.provider, reference: pullLabel(pull) })
  // Tabs without a session id add nothing to the list, so a strip without chats follows no titles.
  const titles = useChatTabSessionTitles(tabs.flatMap((tab) => sessionIdOfTab(tab) ?? []))
  return useMemo(() => {
    // The folders are looked up by full path. A tab with a label of its own gets none, because its
    // text is not the file's name.
    const folders = disambiguateFileNames(tabs.filter(isFileTab).map((tab) => tab.targetPath))
    // A tab whose id equals its mode, such as 'diff' for both, can't be closed while it is alone,
    // but can beside a second tab. A lone tab with another id can be closed, and a list of pull
    // requests never.
    return tabs.map((tab) => ({
      id: tab.id,
      label: (isPullRequestListTab(tab) && ownPull) || contextTabTitle(tab, titles, t),
      labelFolder: isFileTab(tab) && !tab.label ? folders.get(tab.targetPath) : undefined,
      // One tab alone reads as the panel's title.
      icon: tabs.length > 1 ? contextTabIcon(tab) : undefined,
      title: tab.targetPath ?? undefined,
      // A surface that has no other tabs closes with its panel.
      closable: !isPullRequestListTab(tab) && (tabs.length > 1 || tab.id !== tab.mode),
      preview: tab.preview,
    }))
  }, [tabs, titles, t, ownPull])
}
