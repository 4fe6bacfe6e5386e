import { useShallow } from 'zustand/react/shallow'
import { useTerminalStore } from '../sessions/terminal-store'
import { type ActionPlace, useActionPlace } from './action-place'
import { useLastActions } from './last-action'
import { isActionLive, type ProjectAction, useProjectActions } from './use-project-actions'

export type CurrentActions = {
  place: ActionPlace
  /** Those that run, else the one that ran last, else the first. Never empty. */
  current: readonly [ProjectAction, ...ProjectAction[]]
  hasOthers: boolean
}

/** The actions of the chat's project that matter now. Null where there are none. */
export function useCurrentActions(): CurrentActions | null {
  const place = useActionPlace()
  const { actions } = useProjectActions(place)
  const liveIds = useTerminalStore(useShallow(({ folders }) => {
    const tabs = folders[place?.directory ?? '']?.tabs ?? []
    return tabs.flatMap(({ actionId, status }) => (actionId !== null && isActionLive(status) ? actionId : []))
  }))
  const lastId = useLastActions(({ ids }) => ids[place?.project.id ?? ''])
  if (!place || !actions || actions === 'failed') return null
  const [first, ...others] = actions.filter(({ id }) => liveIds.includes(id))
  const shown = first ?? actions.find(({ id }) => id === lastId) ?? actions[0]
  return shown ? { place, current: [shown, ...others], hasOthers: actions.length > others.length + 1 } : null
}
