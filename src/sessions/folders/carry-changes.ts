/*
 * Merges folders three ways: `told` is the ground, and what differs between `base` and `own` is
 * laid over it. The outer function settles scopes, deletion marks and collapsed ids; the inner one
 * settles new folders, names and the places of sessions within a scope. The inputs are not
 * changed.
 */
import type { FolderState, SessionFolder } from '../../contract/session-folders'

type Folders = Pick<FolderState, 'foldersMap' | 'collapsedFolderIds'>

/**
 * What leads from `base` to `own`, done to `told`: all that others have changed since `base` stays. Folders that were deleted have
 * their marks, and are not in `told`.
 */
export function carryFolderChanges(base: Folders, own: Folders, told: Folders & Pick<FolderState, 'deletedFolderIds'>): Folders {
  const scopes = new Set([...Object.keys(told.foldersMap), ...Object.keys(own.foldersMap)])
  const carried = [...scopes].map((scope) => {
    const foldersIn = ({ foldersMap }: Folders) => (Object.hasOwn(foldersMap, scope) ? foldersMap[scope]! : [])
    const left = foldersIn(own).filter(({ id }) => !Object.hasOwn(told.deletedFolderIds, id))
    return [scope, carryInScope(foldersIn(base), left, foldersIn(told))] as const
  })
  // With `base` [a, b], `own` [b, c] and `told` [a, d], a was opened and c closed here, which
  // gives [d, c].
  const isOpened = (id: string) => base.collapsedFolderIds.includes(id) && !own.collapsedFolderIds.includes(id)
  const closed = own.collapsedFolderIds.filter((id) => !base.collapsedFolderIds.includes(id))
  return {
    foldersMap: Object.fromEntries(carried.filter(([, folders]) => folders.length > 0)),
    collapsedFolderIds: [...new Set([...told.collapsedFolderIds.filter((id) => !isOpened(id)), ...closed])],
  }
}

type List = readonly SessionFolder[]

function carryInScope(base: List, own: List, told: List): List {
  const find = (folders: List, wanted: string) => folders.find(({ id }) => id === wanted)
  const placesIn = (folders: List) => new Map(folders.flatMap(({ id, sessionIds }) => sessionIds.map((session) => [session, id] as const)))
  const [former, latest] = [placesIn(base), placesIn(own)]
  const isMoved = (session: string) => {
    const [from, to] = [former.get(session), latest.get(session)]
    // One that only went with its folder may lie elsewhere by now.
    return from !== to && (to !== undefined || find(own, from!) !== undefined)
  }
  // A folder that `base` had and `told` lacks is not brought back.
  const added = own.filter(({ id }) => !find(base, id) && !find(told, id))
  return [...told, ...added].map((folder) => {
    const mine = find(own, folder.id)
    const name = mine && mine.name !== find(base, folder.id)?.name ? mine.name : folder.name
    // A session in A by `base`, in B by `own` and in C by `told` leaves C and joins B.
    const sessionIds = [...folder.sessionIds.filter((id) => !isMoved(id)), ...(mine?.sessionIds.filter(isMoved) ?? [])]
    return { ...folder, name, sessionIds }
  })
}
