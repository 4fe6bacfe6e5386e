import { z } from 'zod'

// GET and POST /api/session-folders. A window reads them, makes its own changes in them and posts them whole. The server joins them
// with what it holds: nobody's folder goes because somebody else did not know of it. It answers the time of the newest that it has.

const text = z.string().trim().min(1)

const isFilledText = (value: unknown): value is string => text.safeParse(value).success

const sessionFolder = z.object({
  id: text,
  name: text,
  sessionIds: z
    .array(z.unknown())
    .catch([])
    .transform((ids) => ids.filter(isFilledText)),
  createdAt: z.number().catch(0),
  parentId: z.string().nullable().catch(null),
})

/** A folder of the sidebar, in which the user keeps sessions. */
export type SessionFolder = Readonly<Omit<z.output<typeof sessionFolder>, 'sessionIds'>> & { readonly sessionIds: readonly string[] }

/** By scope: the group of the sidebar that has the folders. */
export type FoldersMap = Readonly<Record<string, readonly SessionFolder[]>>

/** By folder, when it was deleted. */
export type FolderDeletionMarks = Readonly<Record<string, number>>

export type FolderState = {
  foldersMap: FoldersMap
  collapsedFolderIds: readonly string[]
  deletedFolderIds: FolderDeletionMarks
  updatedAt: number
}

export const emptyFolderState: FolderState = { foldersMap: {}, collapsedFolderIds: [], deletedFolderIds: {}, updatedAt: 0 }

// ---- reading

const entriesOf = (value: unknown) => {
  return typeof value === 'object' && value !== null && !Array.isArray(value) ? Object.entries(value) : []
}

/** Reads whatever is there. A malformed folder is left out, and so is a scope without folders. */
export function readFoldersMap(value: unknown): FoldersMap {
  return Object.fromEntries(
    entriesOf(value).flatMap(([scope, list]) => {
      const folders = Array.isArray(list) ? list.flatMap((folder) => sessionFolder.safeParse(folder).data ?? []) : []
      return folders.length > 0 ? [[scope, folders] as const] : []
    }),
  )
}

export function readTexts(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((entry) => typeof entry === 'string') : []
}

export function readDeletionMarks(value: unknown): FolderDeletionMarks {
  return Object.fromEntries(entriesOf(value).filter(([, time]) => Number.isFinite(time)))
}

export function readFolderState(value: unknown): FolderState {
  const fields = Object.fromEntries(entriesOf(value))
  return {
    foldersMap: readFoldersMap(fields.foldersMap),
    collapsedFolderIds: readTexts(fields.collapsedFolderIds),
    deletedFolderIds: readDeletionMarks(fields.deletedFolderIds),
    updatedAt: Number.isFinite(fields.updatedAt) ? fields.updatedAt : 0,
  }
}

// ---- joining

/** Keeps the folders of both. Where both know a folder the newer state counts, and a session is in one folder of a scope. */
export function joinFolderStates(newer: FolderState, older: FolderState): FolderState {
  const deletedFolderIds = joinMarks(newer.deletedFolderIds, older.deletedFolderIds)
  const isDeleted = (id: string) => Object.hasOwn(deletedFolderIds, id)
  const scopes = new Set([...Object.keys(newer.foldersMap), ...Object.keys(older.foldersMap)])
  const joined = [...scopes].map((scope) => {
    const folders = foldersOf(newer, scope)
    const others = foldersOf(older, scope).filter(({ id }) => !folders.some((folder) => folder.id === id))
    return [scope, fileOnce([...folders, ...others].filter(({ id }) => !isDeleted(id)))] as const
  })
  const known = new Set(
    Object.values(newer.foldersMap)
      .flat()
      .map(({ id }) => id),
  )
  const collapsed = [...newer.collapsedFolderIds, ...older.collapsedFolderIds.filter((id) => !known.has(id))]
  return {
    foldersMap: Object.fromEntries(joined.filter(([, folders]) => folders.length > 0)),
    collapsedFolderIds: [...new Set(collapsed)].filter((id) => !isDeleted(id)),
    deletedFolderIds,
    updatedAt: Math.max(newer.updatedAt, older.updatedAt),
  }
}

function foldersOf({ foldersMap }: FolderState, scope: string): readonly SessionFolder[] {
  return Object.hasOwn(foldersMap, scope) ? foldersMap[scope]! : []
}

function joinMarks(one: FolderDeletionMarks, other: FolderDeletionMarks): FolderDeletionMarks {
  const marks = new Map(Object.entries(one))
  for (const [id, time] of Object.entries(other)) marks.set(id, Math.max(time, marks.get(id) ?? time))
  return Object.fromEntries(marks)
}

function fileOnce(folders: readonly SessionFolder[]): SessionFolder[] {
  const filed = new Set<string>()
  return folders.map((folder) => {
    const sessionIds = folder.sessionIds.filter((id) => !filed.has(id))
    for (const id of sessionIds) filed.add(id)
    return sessionIds.length === folder.sessionIds.length ? folder : { ...folder, sessionIds }
  })
}
