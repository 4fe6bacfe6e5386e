import { join } from 'node:path'
import { z } from 'zod'
import { emptyFolderState, type FolderState, joinFolderStates, readFolderState } from '../../src/contract/session-folders'
import { answerJson } from '../files/calls'
import { readBody } from '../http/body'
import type { Room } from '../services'
import { JsonFile } from '../storage/json-file'

/** The state itself is read folder by folder: one that is damaged must not keep the others from being stored. */
const folderSave = z.looseObject({ version: z.literal(1), foldersMap: z.record(z.string(), z.unknown()) })

/** The sidebar's folders, the same for every window and device. */
export const sessionFoldersRoom: Room = ({ http }, { environment }) => {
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
    const stored = await openFile()
    stored.value = posted.updatedAt >= stored.value.updatedAt
      ? joinFolderStates(posted, stored.value)
      : joinFolderStates(stored.value, posted)
    await stored.save()
    return new Response(null, { status: 204 })
  })
}
