/*
 * Builds the menu entries that decide how sessions are listed: a single switch inside a VS Code
 * webview, the full set elsewhere, and collapsing and expanding in both. The menu keeps no state
 * of its own. Values come from the display mode store, each entry calls a setter of that store,
 * and the change renders the menu again with the new value. `OptionSubmenu` draws a choice of one
 * among several and `SwitchItem` an on or off; both only report what was picked.
 */
import { useI18n } from '../../i18n/i18n-provider'
import type { TranslationKey } from '../../i18n/translate'
import { isVSCodeWebView } from '../../runtime/platform'
import { updateSettings } from '../../runtime/settings/settings-record'
import { useSessionDisplayModeStore } from '../../shell/session-display-mode-store'
import { useUIStore } from '../../shell/ui-store'
import {
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
} from '../../ui/popups/dropdown-menu'
import { Icon } from '../../ui/icons/icon'
import { collapseAll, expandAll } from '../project-view-store'

/** How the sidebar lists sessions, in its menu. */
export function ViewOptions() {
  const { t } = useI18n()
  return (
    <>
      {isVSCodeWebView() ? <EditorOptions /> : <WindowOptions />}
      <DropdownMenuSeparator />
      <DropdownMenuItem onSelect={collapseAll}>{t('sessions.sidebar.view.collapseAll')}</DropdownMenuItem>
      <DropdownMenuItem onSelect={expandAll}>{t('sessions.sidebar.view.expandAll')}</DropdownMenuItem>
    </>
  )
}

/**
 * Reads the store without a selector, so a change of another display option renders it again too.
 */
function EditorOptions() {
  const { showArchivedSessions, setShowArchivedSessions } = useSessionDisplayModeStore()
  return <SwitchItem labelKey="sessions.sidebar.grouping.archived" isOn={showArchivedSessions} onChange={setShowArchivedSessions} />
}

/**
 * In the timeline mode the entries for projects, orders and detailed rows are left out. Their
 * values stay untouched in the store, so switching back to projects shows them as they were.
 */
function WindowOptions() {
  const { t } = useI18n()
  const display = useSessionDisplayModeStore()
  // Hides only the switch for the work section; the stored choice is not changed by it.
  const tracksWork = useUIStore((state) => state.sessionWorkEnabled)
  const isGrouped = display.sidebarViewMode === 'projects'
  // The one switch here that also writes to the settings. The store comes first, so the list does
  // not wait for the settings, and the parameter bears the name of the setting so that shorthand
  // builds the update: true gives `{ sidebarShowChatsSection: true }`.
  const showChats = (sidebarShowChatsSection: boolean) => {
    display.setShowChatsSection(sidebarShowChatsSection)
    void updateSettings({ sidebarShowChatsSection })
  }
  return (
    <>
      <OptionSubmenu
        labelKey="sessions.sidebar.view.mode"
        options={(['timeline', 'projects'] as const).map((mode) => [mode, `sessions.sidebar.view.mode.${mode}`] as const)}
        value={display.sidebarViewMode}
        onSelect={display.setSidebarViewMode}
      />
      {isGrouped && (
        <>
          <OptionSubmenu
            labelKey="sessions.sidebar.view.projects"
            options={(['all', 'single'] as const).map((mode) => [mode, `sessions.sidebar.view.projects.${mode}`] as const)}
            value={display.projectDisplayMode}
            onSelect={display.setProjectDisplayMode}
          />
          <OptionSubmenu
            labelKey="sessions.sidebar.view.projectOrder"
            options={orders(['manual', 'a-z', 'z-a', 'date-added', 'recent'])}
            value={display.projectSortOrder}
            onSelect={display.setProjectSortOrder}
          />
          <OptionSubmenu
            labelKey="sessions.sidebar.view.worktreeOrder"
            options={orders(['manual', 'recent'])}
            value={display.worktreeSortOrder}
            onSelect={display.setWorktreeSortOrder}
          />
        </>
      )}
      <DropdownMenuSeparator />
      <DropdownMenuLabel>{t('sessions.sidebar.view.sections')}</DropdownMenuLabel>
      <SwitchItem labelKey="sessions.sidebar.activity.chats" isOn={display.showChatsSection} onChange={showChats} />
      <SwitchItem labelKey="sessions.sidebar.activity.pinned" isOn={display.showPinnedSection} onChange={display.setShowPinnedSection} />
      {tracksWork && (
        <SwitchItem labelKey="sessions.sidebar.activity.work" isOn={display.showWorkSection} onChange={display.setShowWorkSection} />
      )}
      {isGrouped && (
        <SwitchItem labelKey="sessions.sidebar.view.detailedRows" isOn={display.detailedZoneRows} onChange={display.setDetailedZoneRows} />
      )}
    </>
  )
}

/**
 * Pairs each order with its label key: 'recent' becomes `['recent',
 * 'sessions.sidebar.view.order.recent']`. The type parameter keeps the literals that were passed,
 * so the worktree menu, given 'manual' and 'recent', cannot hand 'a-z' to its setter.
 */
function orders<Order extends 'manual' | 'a-z' | 'z-a' | 'date-added' | 'recent'>(values: readonly Order[]) {
  return values.map((order): [Order, TranslationKey] => [order, `sessions.sidebar.view.order.${order}`])
}

/**
 * The pairs appear in the menu in the order given here, and each value has to be unique because it
 * is also the React key.
 */
type OptionSubmenuProps<Value> = {
  labelKey: TranslationKey
  options: readonly (readonly [value: Value, labelKey: TranslationKey])[]
  value: Value
  onSelect(value: Value): void
}

/**
 * Shows the current choice on the closed entry and the whole choice in the submenu.
 */
function OptionSubmenu<Value extends string>({ labelKey, options, value, onSelect }: OptionSubmenuProps<Value>) {
  const { t } = useI18n()
  // With the value 'projects' this finds the second pair of the mode menu, and `chosen[1]` is its
  // label key. A value that is not among the options leaves the place empty and no item checked.
  const chosen = options.find(([option]) => option === value)
  return (
    <DropdownMenuSub>
      <DropdownMenuSubTrigger>
        {t(labelKey)}
        <span className="grow ps-4 text-end text-muted-foreground">{chosen && t(chosen[1])}</span>
      </DropdownMenuSubTrigger>
      <DropdownMenuSubContent className="min-w-40">
        <DropdownMenuRadioGroup value={value} onValueChange={(next) => onSelect(next as Value)}>
          {options.map(([option, key]) => (
            <DropdownMenuRadioItem key={option} value={option} closeOnClick>
              {t(key)}
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
      </DropdownMenuSubContent>
    </DropdownMenuSub>
  )
}

/**
 * Controlled from outside: a click reports the opposite of `isOn`, and the check mark moves only
 * when the new value comes back. The menu stays open, so several switches can be set in a row.
 */
function SwitchItem({ labelKey, isOn, onChange }: { labelKey: TranslationKey; isOn: boolean; onChange(isOn: boolean): void }) {
  const { t } = useI18n()
  return (
    <DropdownMenuItem role="menuitemcheckbox" aria-checked={isOn} closeOnClick={false} onSelect={() => onChange(!isOn)}>
      <span className="grow">{t(labelKey)}</span>
      {isOn && <Icon name="check" />}
    </DropdownMenuItem>
  )
}
