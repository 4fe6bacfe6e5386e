import { join } from 'node:path'
import { z } from 'zod'
import {
  emptyFolderState, type FolderState, joinFolderStates, readFolderState, type SessionFolder,
} from '../../src/contract/session-folders'
import { answerJson } from '../files/calls'
import { readBody } from '../http/body'
import type { Room } from '../services'
import { JsonFile } from '../storage/json-file'

/** The state itself is read folder by folder: one that is damaged must not keep the others from being stored. */
const folderSave = z.looseObject({ version: z.literal(1), foldersMap: z.record(z.string(), z.unknown()) })

/** The sidebar's folders, the same for every window and device. */
export const sessionFoldersRoom: Room = ({ http }, { environment, openCode, log }) => {
  let file: Promise<JsonFile<FolderState>> | null = null
  const openFile = () => {
    return (file ??= JsonFile.open(join(environment.dataDirectory, 'session-folders.json'), emptyFolderState, readFolderState))
  }

  http.get('/api/session-folders', async () => {
    const { value } = await openFile()
    return answerJson({ ...value, exists: value !== emptyFolderState })
  })

  http.post('/api/session-folders', async (context) => {
    const posted = readFolderState(await readBody(context.req.raw, folderSave))
    await (await openFile()).change((stored) => {
      return posted.updatedAt >= stored.updatedAt ? joinFolderStates(posted, stored) : joinFolderStates(stored, posted)
    })
    return new Response(null, { status: 204 })
  })

  openCode.onEvent(({ type, data }) => {
    if (type !== 'session.deleted') return
    openFile()
      .then((stored) => stored.change((state) => withoutSession(state, String(data.sessionID))))
      .catch((error) => log.warn('sessions', 'A deleted session could not be taken out of its folder', error))
  })
}

function withoutSession(state: FolderState, sessionId: string): FolderState {
  const scopes = Object.entries(state.foldersMap)
  if (!scopes.some(([, folders]) => folders.some(({ sessionIds }) => sessionIds.includes(sessionId)))) return state
  const clear = (folder: SessionFolder) => ({ ...folder, sessionIds: folder.sessionIds.filter((id) => id !== sessionId) })
  return { ...state, foldersMap: Object.fromEntries(scopes.map(([scope, folders]) => [scope, folders.map(clear)])) }
}
