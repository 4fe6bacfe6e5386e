import type { FolderTerminals } from '../sessions/terminal-store'

const live = new Set(['starting', 'running', 'stopping'])

export function isActionLive(status: string | undefined): boolean {
  return status !== undefined && live.has(status)
}

export function runsAction({ tabs }: FolderTerminals): boolean {
  return tabs.some(({ actionId, status }) => actionId !== null && isActionLive(status))
}

/** The folders in which an action runs, one a line: the same text as long as these are the same. */
export function listActionFolders({ folders }: { folders: Readonly<Record<string, FolderTerminals>> }): string {
  return Object.entries(folders).flatMap(([folder, terminals]) => (runsAction(terminals) ? folder : [])).join('\n')
}
