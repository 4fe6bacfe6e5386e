import { useMemo } from 'react'
import type { SessionRecord } from '../../runtime/opencode/records'
import { parentOfSide, sideIdOf, useBtwPanelStore } from '../../sessions/btw-panel-store'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { readMorvalenMetadata } from '../../sync/morvalen-metadata'
import { useFolderStore } from '../../sync/store-slice'
import { chatDemand, useSessionRecordSelector } from '../../sync/sync-hooks'

export type BtwPanelView = {
  btwSessionId: string | null
  btwDirectory: string | null
  /** The last message that the side session took over from its parent. */
  boundaryMessageID: string | null
  collapsed: boolean
  creating: boolean
  pending: boolean
  /** The parent itself began as a side conversation. */
  parentPromoted: boolean
}

type Session = SessionRecord | undefined

const selectPromoted = (session: Session) => readMorvalenMetadata(session).btwPromoted === true
const selectDirectory = (session: Session) => session?.directory || null
const selectBoundary = (session: Session) => readMorvalenMetadata(session).btwBoundaryMessageID ?? null

/** Reads single values only, so that the composer is not drawn again for every change of a session. */
export function useBtwPanel(parentSessionId: string | null | undefined, directory: string | null | undefined): BtwPanelView {
  // The side conversation stays in its folder when its session moves to another one: that is read, too, and both are looked for in all.
  const candidate = useSessionRecordSelector(parentSessionId, null, sideIdOf)
  useFolderStore(
    useGlobalSessions(({ entityById }) => entityById.get(candidate ?? '')?.directory ?? ''),
    chatDemand,
  )
  const parentPromoted = useSessionRecordSelector(parentSessionId, null, selectPromoted)
  const owner = useSessionRecordSelector(candidate, null, parentOfSide)
  const ownDirectory = useSessionRecordSelector(candidate, null, selectDirectory)
  const boundary = useSessionRecordSelector(candidate, null, selectBoundary)
  const state = useBtwPanelStore(({ byParent }) => (parentSessionId ? byParent[parentSessionId] : undefined))
  // A side conversation that another window opened must not take the composer from somebody who is writing.
  const { collapsed = true, creating = false, pending = false, destroying = false } = state ?? {}
  const btwSessionId = owner && owner === parentSessionId && !destroying ? candidate : null

  return useMemo(
    () => ({
      btwSessionId,
      btwDirectory: btwSessionId && (ownDirectory ?? directory ?? null),
      boundaryMessageID: btwSessionId && boundary,
      collapsed,
      creating,
      pending,
      parentPromoted,
    }),
    [btwSessionId, ownDirectory, directory, boundary, collapsed, creating, pending, parentPromoted],
  )
}
