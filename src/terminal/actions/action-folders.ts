import { useRunningActions } from '../../shell/running-actions'
import { type FolderTerminals, useTerminalStore } from '../sessions/terminal-store'

const live = new Set(['starting', 'running', 'stopping'])

export function isActionLive(status: string | undefined): boolean {
  return status !== undefined && live.has(status)
}

export function runsAction({ tabs }: FolderTerminals): boolean {
  return tabs.some(({ actionId, status }) => actionId !== null && isActionLive(status))
}

function showActionFolders({ folders }: { folders: Readonly<Record<string, FolderTerminals>> }): void {
  const running = Object.entries(folders).flatMap(([folder, terminals]) => (runsAction(terminals) ? folder : []))
  useRunningActions.setState({ folders: running.join('\n') })
}

/** Lets lists of projects and sessions know where something runs, without the terminals' own code. */
export function followActionFolders(): () => void {
  showActionFolders(useTerminalStore.getState())
  return useTerminalStore.subscribe(showActionFolders)
}
