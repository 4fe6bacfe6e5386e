import { create } from 'zustand'
import { notEnded, type TerminalEnd, type TerminalInfo } from '../../contract/terminal'
import { normalizePath } from '../../lib/paths'

// The terminals of each folder, as tabs. What they print goes straight to their views.

export type TerminalTab = TerminalEnd & {
  id: string
  label: string
  /** Somebody has given it its name. Others are called as their action is by now. */
  isNamed?: boolean
  /** The project action whose runs it shows; null: a shell. */
  actionId: string | null
  /** As the action's project names it. */
  icon?: string
  /** The terminal on the server; null before the first. */
  terminalId: string | null
  /**
   * new: gets its shell when it is first seen. lost: the server no longer knows the terminal. failed: there was no starting it.
   */
  status: 'new' | 'starting' | 'running' | 'stopping' | 'exited' | 'lost' | 'failed'
  /** Why there was no starting it. */
  failure?: string
  /** As the program in it calls its window. */
  title?: string
  /** The program has rung the bell while nobody saw the terminal. */
  hasRung?: boolean
  /** Where the server that the action has started is found. */
  address?: string
  /** That server is surely the action's own, and answers. */
  isServing?: boolean
}

export type FolderTerminals = { tabs: readonly TerminalTab[]; activeTabId: string | null }

/** By normalised path. A folder is in it once the server has told what runs there. */
type TerminalStore = { folders: Readonly<Record<string, FolderTerminals>> }

export const useTerminalStore = create<TerminalStore>()(() => ({ folders: {} }))

const none: FolderTerminals = { tabs: [], activeTabId: null }

export function getFolderTerminals(directory: string): FolderTerminals {
  return useTerminalStore.getState().folders[normalizePath(directory)] ?? none
}

export function findTerminalTab(directory: string, tabId: string): TerminalTab | undefined {
  return getFolderTerminals(directory).tabs.find(({ id }) => id === tabId)
}

export function setFolderTerminals(directory: string, terminals: FolderTerminals): void {
  useTerminalStore.setState(({ folders }) => ({ folders: { ...folders, [normalizePath(directory)]: terminals } }))
}

export function forgetFolderTerminals(directory: string): void {
  useTerminalStore.setState(({ folders: { [normalizePath(directory)]: _gone, ...folders } }) => ({ folders }))
}

/** Answers the new tab, which is then in front. */
export function createTab(directory: string, fields: Partial<TerminalTab> = {}): TerminalTab {
  const { tabs } = getFolderTerminals(directory)
  const tab = newTab({ label: nextTerminalLabel(tabs), ...fields })
  setFolderTerminals(directory, { tabs: [...tabs, tab], activeTabId: tab.id })
  return tab
}

export function changeTab(directory: string, tabId: string, change: Partial<TerminalTab>): void {
  const { tabs, activeTabId } = getFolderTerminals(directory)
  if (!tabs.some(({ id }) => id === tabId)) return
  setFolderTerminals(directory, { activeTabId, tabs: tabs.map((tab) => (tab.id === tabId ? { ...tab, ...change } : tab)) })
}

export function setActiveTab(directory: string, tabId: string): void {
  if (findTerminalTab(directory, tabId)) setFolderTerminals(directory, { ...getFolderTerminals(directory), activeTabId: tabId })
}

/** To the place of another one. */
export function moveTab(directory: string, tabId: string, targetId: string): void {
  const terminals = getFolderTerminals(directory)
  const tab = findTerminalTab(directory, tabId)
  const place = terminals.tabs.findIndex(({ id }) => id === targetId)
  if (!tab || place < 0) return
  setFolderTerminals(directory, { ...terminals, tabs: terminals.tabs.filter((other) => other !== tab).toSpliced(place, 0, tab) })
}

/** The neighbour of a removed tab comes to the front. */
export function removeTab(directory: string, tabId: string): void {
  const { tabs, activeTabId } = getFolderTerminals(directory)
  const place = tabs.findIndex(({ id }) => id === tabId)
  if (place < 0) return
  const left = tabs.toSpliced(place, 1)
  setFolderTerminals(directory, {
    tabs: left,
    activeTabId: activeTabId === tabId ? ((left[place] ?? left.at(-1))?.id ?? null) : activeTabId,
  })
}

let lastTabId = 0

export function newTab(fields: Partial<TerminalTab> & { label: string }): TerminalTab {
  lastTabId += 1
  return { id: `${Date.now().toString(36)}-${lastTabId}`, actionId: null, terminalId: null, status: 'new', ...notEnded, ...fields }
}

const defaultLabel = 'Terminal'

const numberedLabel = /^Terminal(?: (\d{1,9}))?$/

/** Nobody has named it. */
export const isDefaultLabel = (label: string) => numberedLabel.test(label)

function nextTerminalLabel(tabs: readonly TerminalTab[]): string {
  const numbers = tabs.flatMap(({ label }) => {
    const [match, number = '1'] = numberedLabel.exec(label) ?? []
    return match ? Number(number) : []
  })
  return numbers.length === 0 ? defaultLabel : `${defaultLabel} ${Math.max(...numbers) + 1}`
}

/** Brings tabs and what the server has together. */
export function matchTerminals(known: FolderTerminals, listed: readonly TerminalInfo[]): FolderTerminals {
  let tabs = known.tabs.map((tab) => {
    const terminal = listed.find((entry) => entry.id === tab.terminalId)
    if (terminal) return { ...tab, ...stateOf(terminal, tab) }
    // The server names every action's last run. One that it doesn't know ended when the server did.
    const isLost = tab.actionId !== null && (tab.status === 'running' || tab.status === 'stopping')
    return isLost ? { ...tab, status: 'lost' as const } : tab
  })
  for (const terminal of listed) {
    if (tabs.some(({ terminalId }) => terminalId === terminal.id)) continue
    const { id: terminalId, action } = terminal
    const actionId = action?.id ?? null
    const earlier = actionId === null ? undefined : tabs.find((tab) => tab.actionId === actionId)
    const found = { terminalId, icon: action?.icon, ...stateOf(terminal) }
    if (!earlier) tabs.push(newTab({ label: action?.name ?? nextTerminalLabel(tabs), actionId, ...found }))
    // A run that is being started here knows its terminal in a moment.
    else if (earlier.status !== 'starting') tabs = tabs.map((tab) => (tab === earlier ? { ...tab, ...found } : tab))
  }
  const isActiveThere = tabs.some(({ id }) => id === known.activeTabId)
  return { tabs, activeTabId: isActiveThere ? known.activeTabId : (tabs[0]?.id ?? null) }
}

function stateOf(terminal: TerminalInfo, tab?: TerminalTab): Pick<TerminalTab, 'status' | keyof TerminalEnd> {
  const { status } = terminal
  return { status: status === 'running' && tab?.status === 'stopping' ? 'stopping' : status, ...endOf(terminal) }
}

export function endOf({ exitCode, signal, isStopped }: TerminalEnd): TerminalEnd {
  return { exitCode, signal, isStopped }
}
