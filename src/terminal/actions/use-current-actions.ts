import { useEffect } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { useI18n } from '../../i18n/i18n-provider'
import { useTerminalStore } from '../sessions/terminal-store'
import { isActionLive } from './action-folders'
import { type ActionPlace, folderOfRuns, useActionPlace } from './action-place'
import { followRun } from './follow-run'
import { useLastActions } from './last-action'
import { foundPreviewId } from './run-action'
import { findRun, type ProjectAction, useProjectActions } from './use-project-actions'

type CurrentActions = {
  place: ActionPlace
  /** The actions that run, else the one that ran last, else the first. Never empty. */
  current: readonly [ProjectAction, ...ProjectAction[]]
}

/** The actions of the chat's project that matter now. Null where there are none. */
export function useCurrentActions(): CurrentActions | null {
  const place = useActionPlace()
  const { actions } = useProjectActions(place)
  const live = useTerminalStore(
    useShallow(() => {
      return place && Array.isArray(actions) ? actions.filter((action) => isActionLive(findRun(place, action)?.status)) : []
    }),
  )
  useFoundRuns(place, live)
  const lastId = useLastActions(({ ids }) => ids[place?.project.id ?? ''])
  if (!place || !actions || actions === 'failed') return null
  const [first, ...others] = live
  const shown = first ?? actions.find(({ id }) => id === lastId) ?? actions[0]
  return shown ? { place, current: [shown, ...others] } : null
}

/** Runs go on through a reload, and the way to what they serve has to come back with them. */
function useFoundRuns(place: ActionPlace | null, live: readonly ProjectAction[]): void {
  const { t } = useI18n()
  const preview = useTerminalStore(() => (place ? findRun(place, { id: foundPreviewId })?.terminalId : null))
  useEffect(() => {
    if (!place) return
    const found: Pick<ProjectAction, 'id' | 'name' | 'runIn'>[] = preview ? [{ id: foundPreviewId, name: '' }] : []
    for (const action of [...live, ...found]) {
      const { id: tabId, terminalId, status } = findRun(place, action) ?? {}
      const directory = folderOfRuns(place, action)
      if (tabId && terminalId && status === 'running') void followRun({ directory, tabId, terminalId, action, isFound: true }, t)
    }
  }, [place, live, preview, t])
}
