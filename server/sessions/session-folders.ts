/*
 * Serves and stores one folder state, kept in `session-folders.json` under the data directory. A
 * GET hands out what is stored. A POST joins the posted state with the stored one instead of
 * replacing it, and publishes a notice only when the content has changed. When OpenCode reports a
 * deleted session, its id is taken out of the folders through the same file.
 */
import { join } from 'node:path'
import { z } from 'zod'
import {
  emptyFolderState,
  type FolderState,
  joinFolderStates,
  readFolderState,
  type SessionFolder,
} from '../../src/contract/session-folders'
import { answerJson } from '../http/answer-json'
import { readBody } from '../http/body'
import type { Room } from '../services'
import { JsonFile, openWhenAsked } from '../storage/json-file'

/** The state itself is read folder by folder: one that is damaged must not keep the others from being stored. */
const storedFolders = z.looseObject({ foldersMap: z.record(z.string(), z.unknown()) })
/**
 * A posted state must carry version 1; what is read from disk is not held to that.
 */
const folderSave = storedFolders.extend({ version: z.literal(1) })

/** The sidebar's folders, the same for every window and device. */
export const sessionFoldersRoom: Room = ({ http }, { environment, openCode, notices, log }) => {
  const openFile = openWhenAsked(() => {
    const path = join(environment.dataDirectory, 'session-folders.json')
    return JsonFile.open(path, emptyFolderState, (raw) => readFolderState(storedFolders.parse(raw)))
  })

  http.get('/api/session-folders', async () => {
    const { value } = await openFile()
    // Compares by identity: `exists` is false as long as the value is the very fallback object
    // given to `JsonFile.open`.
    return answerJson({ ...value, exists: value !== emptyFolderState })
  })

  http.post('/api/session-folders', async (context) => {
    const posted = readFolderState(await readBody(context.req.raw, folderSave))
    const stored = await openFile()
    // Leaves out `updatedAt`, so a post that brings only a newer time is not announced and windows
    // that post the same folders again set off no further round.
    const contentOf = ({ foldersMap, collapsedFolderIds }: FolderState) => JSON.stringify([foldersMap, collapsedFolderIds])
    const before = contentOf(stored.value)
    await stored.change((state) => {
      // The state with the later time goes first, and at a tie the posted one does.
      return posted.updatedAt >= state.updatedAt ? joinFolderStates(posted, state) : joinFolderStates(state, posted)
    })
    // Windows that hear of it join it with what they hold, and may post again.
    if (contentOf(stored.value) !== before) notices.publish('morvalen:session-folders-changed', {})
    return answerJson({ updatedAt: stored.value.updatedAt })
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
  // Hands back the same object when no folder holds the session, so that an untouched
  // `emptyFolderState` is still recognised by the GET.
  if (!scopes.some(([, folders]) => folders.some(({ sessionIds }) => sessionIds.includes(sessionId)))) return state
  const clear = (folder: SessionFolder) => ({ ...folder, sessionIds: folder.sessionIds.filter((id) => id !== sessionId) })
  return { ...state, foldersMap: Object.fromEntries(scopes.map(([scope, folders]) => [scope, folders.map(clear)])) }
}
