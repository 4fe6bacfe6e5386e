/*
 * Draws the strip of tabs above a folder's terminals and turns what is done there into changes of
 * the terminal store. Selecting, reordering and renaming write to the store by folder and tab id,
 * while closing hands the whole tab to the parent, and dragging a tab out goes to the surface
 * frame. The only local state is which tab is being renamed. After a selection, and when the
 * rename dialog closes, the focus is asked for the terminal.
 */
import { useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import type { Translate } from '../../i18n/translate'
import { askForFocus } from '../../shell/awaited-focus'
import { useSurfaceFrame } from '../../shell/context-panel/context-surface-views'
import { Icon } from '../../ui/icons/icon'
import { DropdownMenuItem, DropdownMenuSeparator } from '../../ui/popups/dropdown-menu'
import { SortableTabsStrip } from '../../ui/tabs/sortable-tab-strip'
import { actionIcon } from '../actions/action-icons'
import { changeTab, type FolderTerminals, isDefaultLabel, moveTab, setActiveTab, type TerminalTab } from '../sessions/terminal-store'
import { TerminalTabRenameDialog } from './terminal-tab-rename-dialog'

type TerminalTabsProps = { directory: string; terminals: FolderTerminals; onClose: (tab: TerminalTab) => void }

export function TerminalTabs({ directory, terminals: { tabs, activeTabId }, onClose }: TerminalTabsProps) {
  const { t } = useI18n()
  const { startDrag } = useSurfaceFrame()
  // Null while nothing is renamed. The id is kept, not the label, so the dialog's label is looked
  // up at each render and becomes null if the tab vanishes meanwhile.
  const [renamedId, setRenamedId] = useState<string | null>(null)
  const close = (id: string) => {
    // The strip knows only ids, but the parent wants the tab. An id that is no longer in the list
    // is ignored.
    const tab = tabs.find((candidate) => candidate.id === id)
    if (tab) onClose(tab)
  }
  return (
    <>
      <SortableTabsStrip
        className="h-8 shrink-0 border-b"
        items={tabs.map((tab) => {
          const label = labelOf(tab, t)
          return { id: tab.id, label, title: tab.hasRung ? t('terminalView.tabs.rang', { label }) : undefined, icon: <TabIcon tab={tab} /> }
        })}
        activeId={activeTabId}
        onSelect={(id) => {
          setActiveTab(directory, id)
          askForFocus('terminal')
        }}
        onClose={close}
        onReorder={(id, targetId) => moveTab(directory, id, targetId)}
        onTabDragOut={(_id, isOutside) => startDrag(isOutside)}
        onDoubleClickTab={setRenamedId}
        tabContextMenu={({ id }) => (
          <>
            <DropdownMenuItem onSelect={() => setRenamedId(id)}>{t('terminalView.tabs.rename')}</DropdownMenuItem>
            <DropdownMenuSeparator />
            <DropdownMenuItem onSelect={() => close(id)}>{t('terminalView.tabs.close')}</DropdownMenuItem>
          </>
        )}
      />
      <TerminalTabRenameDialog
        currentLabel={tabs.find(({ id }) => id === renamedId)?.label ?? null}
        onRename={(label) => renamedId && changeTab(directory, renamedId, { label, isNamed: true })}
        onClose={() => {
          setRenamedId(null)
          askForFocus('terminal')
        }}
      />
    </>
  )
}

/** The name that somebody gave it, else what its program calls itself. */
function labelOf({ label, title, actionId }: TerminalTab, t: Translate): string {
  // A tab that belongs to an action, or whose label isn't a default one, ignores the title its
  // program sets.
  if (actionId !== null || !isDefaultLabel(label)) return label
  // An empty title counts as none. Only the word is translated, so "Terminal 2" would keep its
  // number.
  return title || label.replace('Terminal', t('projectActions.icon.terminal'))
}

function TabIcon({ tab: { actionId, icon, status, hasRung } }: { tab: TerminalTab }) {
  return (
    <span className="relative grid">
      <Icon
        name={actionId === null ? 'terminal-box' : actionIcon({ icon })}
        className={status === 'running' ? 'size-3.5' : 'size-3.5 opacity-50'}
      />
      {hasRung && <span className="absolute -end-0.5 -top-0.5 size-1.5 rounded-full bg-info" />}
    </span>
  )
}
