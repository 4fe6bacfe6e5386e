/*
 * Builds the menu of one tab: closing it, its neighbours or all of them, and moving its surface to
 * another zone. The entries that close several tabs cut their ids from the strip's order and hand
 * them to the store in one call. After a move the focus goes along to the new zone.
 */
import { useI18n } from '../../../i18n/i18n-provider'
import type { TranslationKey } from '../../../i18n/translate'
import { contextPanelDirectoryKey } from '../../../shell/context-panel/context-panel'
import type { ContextSurfaceMode, ContextZone } from '../../../shell/context-panel/context-surfaces'
import { askForFocusAfterPress } from '../../../shell/awaited-focus'
import { SurfaceZoneMenuItems } from '../../../shell/context-panel/surface-zone-menu-items'
import { useUIStore } from '../../../shell/ui-store'
import { Icon, type IconName } from '../../../ui/icons/icon'
import { DropdownMenuItem, DropdownMenuSeparator } from '../../../ui/popups/dropdown-menu'
import type { TabMenuInfo } from '../../../ui/tabs/sortable-tab-strip'
import { focusZone } from './focus-zone'

type ContextTabMenuProps = Pick<TabMenuInfo, 'id' | 'index' | 'allIds' | 'close'> & { directory: string; mode: ContextSurfaceMode }

/** What can be done with a tab of a panel and with its neighbours. */
export function ContextTabMenu({ id, index, allIds, close, directory, mode }: ContextTabMenuProps) {
  const { t, direction } = useI18n()
  const closeTabs = useUIStore((state) => state.closeContextPanelTabs)
  // Counts over the folder's whole panel, not just the tabs in this strip. The selector answers
  // with a boolean, so other changes of the panel do not wake the menu through it.
  const hasSeveralTabs = useUIStore(({ contextPanelByDirectory }) => {
    const tabs = contextPanelByDirectory[contextPanelDirectoryKey(directory)]?.tabs ?? []
    return tabs.filter((tab) => tab.mode === mode).length > 1
  })
  const before = allIds.slice(0, index)
  const after = allIds.slice(index + 1)
  // The strip runs from right to left in such languages. With ids a, b, c, d and index 1, the left
  // side is [a], but [c, d] in 'rtl'.
  const [left, right] = direction === 'rtl' ? [after, before] : [before, after]

  // An empty list disables the entry. A lone tab gets one for closing all, as plain closing does
  // the same there.
  const closing = (icon: IconName, label: TranslationKey, ids: string[]) => (
    <DropdownMenuItem disabled={ids.length === 0} onSelect={() => closeTabs(directory, ids)}>
      <Icon name={icon} />
      {t(label)}
    </DropdownMenuItem>
  )
  // A closed zone is inert and can't take the focus, so this waits a frame for the move to be
  // rendered.
  const writeOn = (zone: ContextZone) =>
    requestAnimationFrame(() => {
      focusZone(zone)
      askForFocusAfterPress(mode, true)
    })
  return (
    <>
      <DropdownMenuItem onSelect={close}>
        <Icon name="close" />
        {t('contextPanel.tab.menu.close')}
      </DropdownMenuItem>
      <DropdownMenuSeparator />
      {closing(
        'expand-horizontal',
        'contextPanel.tab.menu.closeOthers',
        allIds.filter((other) => other !== id),
      )}
      {closing('expand-left', 'contextPanel.tab.menu.closeToLeft', left)}
      {closing('expand-right', 'contextPanel.tab.menu.closeToRight', right)}
      <DropdownMenuSeparator />
      {closing('close-circle', 'contextPanel.tab.menu.closeAll', allIds.length > 1 ? allIds : [])}
      <DropdownMenuSeparator />
      {/* The tab that had the focus is gone from here. */}
      <SurfaceZoneMenuItems {...{ mode, hasSeveralTabs }} onMoved={writeOn} />
    </>
  )
}
