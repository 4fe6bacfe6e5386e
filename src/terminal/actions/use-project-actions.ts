import { useCallback, useEffect, useState } from 'react'
import type { ProjectSetup } from '../../contract/project-setup'
import { getRuntimeKey } from '../../runtime/endpoint'
import { readProjectSetup } from '../../sessions/projects/project-setup'
import { subscribeAppEvents } from '../../sync/events/app-event-stream'
import { followStream } from '../../sync/events/event-followers'
import { loadFolderTerminals } from '../sessions/folder-terminals'
import { changeTab, getFolderTerminals, type TerminalTab, useTerminalStore } from '../sessions/terminal-store'
import { type ActionPlace, folderOfRuns } from './action-place'

export type ProjectAction = ProjectSetup['projectActions'][number]

type Loaded = { place: ActionPlace; actions: ProjectAction[] | 'failed' }

/** What was read last, for whoever asks next: the list is there with the first key typed into it, and read anew meanwhile. */
let latest: (Loaded & { runtimeKey: string; askedAt: number }) | null = null

function recall(place: ActionPlace | null): Loaded['actions'] | null {
  const isSame =
    latest?.runtimeKey === getRuntimeKey() && latest.place.project.id === place?.project.id && latest.place.directory === place.directory
  return isSame && latest ? latest.actions : null
}

async function readActions(place: ActionPlace): Promise<Loaded['actions']> {
  try {
    // With what runs of them, also in other windows.
    const [{ projectActions }] = await Promise.all([readProjectSetup(place.project), loadFolderTerminals(place.directory)])
    const elsewhere = new Set(projectActions.map((action) => folderOfRuns(place, action)))
    elsewhere.delete(place.directory)
    await Promise.all([...elsewhere].map(loadFolderTerminals))
    return projectActions
  } catch {
    return 'failed'
  }
}

/** The tab of a run is called as the action is by now, unless somebody has named it. */
function nameRun(place: ActionPlace, action: ProjectAction): void {
  const tab = findRun(place, action)
  const { name, icon } = action
  const label = tab?.isNamed ? tab.label : name
  if (tab && (tab.label !== label || tab.icon !== icon)) changeTab(folderOfRuns(place, action), tab.id, { label, icon })
}

/** The commands of a project that are started by name. Null: they are still being read. */
export function useProjectActions(place: ActionPlace | null): { actions: ProjectAction[] | 'failed' | null; reload: () => void } {
  const [loaded, setLoaded] = useState<Loaded | null>(null)
  const reload = useCallback(() => {
    const runtimeKey = getRuntimeKey()
    const askedAt = performance.now()
    if (!place) return
    void readActions(place).then((actions) => {
      // On a slow line an older answer may come last.
      if (actions !== 'failed' && !(latest && latest.askedAt > askedAt)) {
        latest = { place, actions, runtimeKey, askedAt }
        for (const action of actions) nameRun(place, action)
      }
      // What was read before is better than nothing.
      setLoaded({ place, actions: recall(place) ?? actions })
    })
  }, [place])
  useEffect(() => {
    reload()
    const leaveSetup = subscribeAppEvents(({ type }) => type === 'project-setup-changed' && reload())
    const leaveStream = followStream((change) => change.type === 'connected' && change.eventsMissed && reload())
    return () => {
      leaveSetup()
      leaveStream()
    }
  }, [reload])
  // The actions of the last project would run in the wrong folder.
  return { actions: loaded && loaded.place === place ? loaded.actions : recall(place), reload }
}

/** The tab with the action's current or last run. */
export function useActionRun(place: ActionPlace, action: ProjectAction) {
  return useTerminalStore(() => findRun(place, action))
}

export function findRun(place: ActionPlace, action: Pick<ProjectAction, 'id' | 'runIn'>): TerminalTab | undefined {
  return getFolderTerminals(folderOfRuns(place, action)).tabs.find((tab) => tab.actionId === action.id)
}
