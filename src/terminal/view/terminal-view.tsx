/*
 * Shows the terminals of one folder, whose list lives in the terminal store under the normalized
 * path. While visible it loads a list that is missing and makes a tab when the list is empty. A
 * pane is mounted once its tab has been active in sight, and then stays mounted but hidden when
 * another tab is chosen. Closing ends the terminal first and only then changes the store, with a
 * path of its own for the last tab.
 */
import { useCallback, useEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import { useI18n } from '../../i18n/i18n-provider'
import { normalizePath } from '../../lib/paths'
import { FolderElsewhere } from '../../kit/panels/folder-elsewhere'
import { useSurfaceFrame } from '../../shell/context-panel/context-surface-views'
import { setSurfaceNotices } from '../../shell/context-panel/rail-facts-store'
import { askForFocus, settleFocus } from '../../shell/awaited-focus'
import { IconButton } from '../../ui/icon-button'
import { LoadFailure } from '../../ui/load-failure'
import { Placeholder } from '../../ui/placeholder'
import { isTextEntryTarget } from '../../ui/text-entry'
import { endTabTerminal } from '../sessions/close-terminal'
import { loadFolderTerminals } from '../sessions/folder-terminals'
import {
  createTab,
  forgetFolderTerminals,
  getFolderTerminals,
  removeTab,
  type TerminalTab,
  useTerminalStore,
} from '../sessions/terminal-store'
import { saveTerminals } from '../sessions/stored-terminals'
import { TerminalPane } from './terminal-pane'
import { TerminalTabKeys } from './terminal-tab-keys'
import { TerminalTabs } from './terminal-tabs'

type TerminalViewProps = {
  directory: string
  /** The folder isn't that of the chat beside it. */
  isElsewhere: boolean
  visible: boolean
  onLastTabClosed: () => void
}

/** The terminals of a folder. */
export function TerminalView({ directory, isElsewhere, visible, onLastTabClosed }: TerminalViewProps) {
  const { t } = useI18n()
  const { headerSlot } = useSurfaceFrame()
  const folder = useTerminalStore((state) => state.folders[normalizePath(directory)])
  // Wanted only while the view is seen and the store has no list, so a hidden view doesn't start
  // loading.
  const { load, hasFailed } = useLoading(directory, visible && !folder)
  /** A terminal is made when it is first seen, and stays until its tab is closed. */
  const [seen, setSeen] = useState<ReadonlySet<string>>(new Set())
  const activeId = folder?.activeTabId
  // Setting state while rendering makes React render again at once; the check of the set stops
  // that after one round. The set is copied because a changed set that is the same object would
  // not count as new state.
  if (visible && activeId && !seen.has(activeId)) setSeen(new Set(seen).add(activeId))

  const close = async (tab: TerminalTab) => {
    // On false the tab stays as it is.
    if (!(await endTabTerminal(tab, t))) return
    // Others may have been closed meanwhile.
    if (getFolderTerminals(directory).tabs.some(({ id }) => id !== tab.id)) {
      removeTab(directory, tab.id)
      if (!isWritingElsewhere()) askForFocus('terminal')
      return
    }
    // The last tab isn't just removed: an empty list in a view that is still visible would make
    // the effect below create a new tab.
    onLastTabClosed()
    forgetFolderTerminals(directory)
    // The next one would take its name.
    saveTerminals(normalizePath(directory), { tabs: [], activeTabId: null })
  }
  const add = () => {
    createTab(directory)
    askForFocus('terminal')
  }

  const rungCount = folder?.tabs.filter(({ hasRung }) => hasRung).length ?? 0
  useEffect(() => {
    setSurfaceNotices('terminal', rungCount)
    // Leaves 0 behind on unmount, so that no notices outlast the view.
    return () => setSurfaceNotices('terminal', 0)
  }, [rungCount])

  // Without a folder this compares undefined with 0 and is false, so a list that is still loading
  // doesn't get a tab.
  const isEmpty = folder?.tabs.length === 0
  useEffect(() => {
    if (visible && isEmpty) createTab(directory)
  }, [visible, isEmpty, directory])

  // The folder is checked first, so a list that arrives after a failure replaces the message
  // without any reset.
  if (!folder) return hasFailed ? <LoadFailure title={t('terminalView.failed.list')} onTryAgain={load} /> : <Placeholder isBusy />
  return (
    <div className="flex size-full flex-col bg-background">
      {visible && <TerminalTabKeys directory={directory} onAdd={add} />}
      {headerSlot && createPortal(<IconButton icon="add" label={t('terminalView.tabs.new')} onClick={add} />, headerSlot)}
      {isElsewhere && <FolderElsewhere directory={directory} />}
      {folder.tabs.length > 1 && <TerminalTabs directory={directory} terminals={folder} onClose={close} />}
      <div className="relative min-h-0 grow">
        {folder.tabs.map(
          (tab) =>
            seen.has(tab.id) && <TerminalPane key={tab.id} directory={directory} tab={tab} isVisible={visible && tab.id === activeId} />,
        )}
      </div>
    </div>
  )
}

/** Closing takes a moment, in which somebody may have turned to the chat. */
function isWritingElsewhere(): boolean {
  // A text field inside a terminal's own element doesn't count as elsewhere.
  const { activeElement } = document
  return isTextEntryTarget(activeElement) && !activeElement?.closest('[data-terminal-owner]')
}

function useLoading(directory: string, isWanted: boolean) {
  // The folder whose loading failed, not a flag: after a change of directory the comparison below
  // is false by itself, and a late failure of the former folder isn't shown for the new one.
  const [failed, setFailed] = useState<string | null>(null)
  const load = useCallback(() => {
    void loadFolderTerminals(directory).catch(() => {
      setFailed(directory)
      settleFocus('terminal')
    })
  }, [directory])
  useEffect(() => {
    if (isWanted) load()
  }, [isWanted, load])
  return { load, hasFailed: failed === directory }
}
