import { useCallback, useEffect, useState } from 'react'
import type { ProjectSetup } from '../../contract/project-setup'
import { getRuntimeKey } from '../../runtime/endpoint'
import { onProjectSetupWritten, readProjectSetup } from '../../sessions/projects/project-setup'
import { loadFolderTerminals } from '../sessions/folder-terminals'
import { getFolderTerminals, type TerminalTab, useTerminalStore } from '../sessions/terminal-store'
import { type ActionPlace, folderOfRuns } from './action-place'

export type ProjectAction = ProjectSetup['projectActions'][number]

type Loaded = { place: ActionPlace; actions: ProjectAction[] | 'failed' }

/** What was read last, for whoever asks next: the list is there with the first key typed into it, and read anew meanwhile. */
let latest: (Loaded & { runtimeKey: string }) | null = null

function recall(place: ActionPlace | null): Loaded['actions'] | null {
  const isSame = latest?.runtimeKey === getRuntimeKey() && latest.place.project.id === place?.project.id && latest.place.directory === place.directory
  return isSame && latest ? latest.actions : null
}

async function readActions(place: ActionPlace): Promise<Loaded> {
  try {
    // With what runs of them, also in other windows.
    const [{ projectActions }] = await Promise.all([readProjectSetup(place.project), loadFolderTerminals(place.directory)])
    const elsewhere = new Set(projectActions.map((action) => folderOfRuns(place, action)))
    elsewhere.delete(place.directory)
    await Promise.all([...elsewhere].map(loadFolderTerminals))
    return { place, actions: projectActions }
  } catch {
    return { place, actions: 'failed' }
  }
}

/** The commands of a project that are started by name. Null: they are still being read. */
export function useProjectActions(place: ActionPlace | null): { actions: ProjectAction[] | 'failed' | null; reload: () => void } {
  const [loaded, setLoaded] = useState<Loaded | null>(null)
  const reload = useCallback(() => {
    const runtimeKey = getRuntimeKey()
    if (!place) return
    void readActions(place).then((read) => {
      if (read.actions !== 'failed') latest = { ...read, runtimeKey }
      setLoaded(read)
    })
  }, [place])
  useEffect(() => {
    reload()
    return onProjectSetupWritten(reload)
  }, [reload])
  // Those of the last project would run in the wrong folder.
  return { actions: loaded && loaded.place === place ? loaded.actions : recall(place), reload }
}

/** The tab with the action's current or last run. */
export function useActionRun(place: ActionPlace, action: ProjectAction) {
  return useTerminalStore(() => findRun(place, action))
}

export function findRun(place: ActionPlace, action: Pick<ProjectAction, 'id' | 'runIn'>): TerminalTab | undefined {
  return getFolderTerminals(folderOfRuns(place, action)).tabs.find((tab) => tab.actionId === action.id)
}

const live = new Set(['starting', 'running', 'stopping'])

export function isActionLive(status: string | undefined): boolean {
  return status !== undefined && live.has(status)
}
