export type SessionDragData = {
  type: 'session'
  sessionId: string
  /** A session goes only into folders of its own project, or of the chats. */
  ownerKey: string | null
  sessionDirectory: string | null
  sessionTitle: string
  archivedBucket: boolean
}

export type FolderDropData = { type: 'folder'; folderId: string; scopeKey: string; ownerKey: string }

type DragData = Record<string, unknown> | undefined

export function readDraggedSession(data: DragData): SessionDragData | null {
  return data?.type === 'session' ? (data as SessionDragData) : null
}

/** Null when this is no session over a folder that may take it. */
export function readSessionDrop(dragged: DragData, target: DragData): { session: SessionDragData; folder: FolderDropData } | null {
  const session = readDraggedSession(dragged)
  if (!session?.ownerKey || session.archivedBucket || target?.type !== 'folder') return null
  const folder = target as FolderDropData
  return folder.ownerKey === session.ownerKey ? { session, folder } : null
}
