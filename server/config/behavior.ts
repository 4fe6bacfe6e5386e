/*
 * Reads and replaces the user's `AGENTS.md` over HTTP. A caller sends the text it has seen along
 * with the new one, and the write goes ahead only if the file still holds exactly that.
 */
import { join } from 'node:path'
import { type BehaviorFileAnswer, behaviorFileChange } from '../../src/contract/config'
import { withLineEndsOf } from '../../src/lib/keep-line-ends'
import { fileCall } from '../files/file-failures'
import { answerJson } from '../http/answer-json'
import { readBody } from '../http/body'
import { HttpFailure } from '../http/failure'
import type { Room } from '../services'
import { editText, inTurn, readText } from './editing/text-file'
import { userConfigFolder } from './places'

/** The instructions that OpenCode gives every agent in every project. */
export const behaviorRoom: Room = ({ http }) => {
  const path = '/api/behavior/agents-md'
  const findFile = () => join(userConfigFolder(), 'AGENTS.md')

  http.get(
    path,
    fileCall(async () => {
      const file = { path: findFile(), exists: false }
      const content = await readText(file.path)
      // A file that is missing is answered without `content`, while an empty one exists and has
      // the content ''.
      return answerJson((content === null ? file : { ...file, exists: true, content }) satisfies BehaviorFileAnswer)
    }),
  )

  http.put(
    path,
    fileCall(async (context) => {
      const { content, expectedContent } = await readBody(context.req.raw, behaviorFileChange)
      await inTurn(() =>
        editText(findFile(), (present) => {
          // Compared within the edit and in turn with other writers, so no change of theirs slips
          // in between. A missing file is expected as null.
          if (present !== expectedContent) throw new HttpFailure(409, 'The file was changed elsewhere meanwhile.')
          return withLineEndsOf(present, content)
        }),
      )
      return new Response(null, { status: 204 })
    }),
  )
}
