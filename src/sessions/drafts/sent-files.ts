import { getRuntimeKey } from '../../runtime/endpoint'
import { opencodeClient } from '../../runtime/opencode/client'
import type { FilePart, PartRecord } from '../../runtime/opencode/records'
import { openChildStore } from '../lists/child-store-sessions'
import type { HistoryAttachment } from './prompt-history'

/** How far back in a session that this window has not loaded. */
const searchedMessages = 100

/**
 * The files of an earlier prompt that lay nowhere but in its message: the session still has them. Answers at once what this
 * window holds, and else asks. Never rejects.
 */
export function findSentFiles(attachments: readonly HistoryAttachment[]): FilePart[] | Promise<FilePart[]> {
  const { reference } = attachments[0] ?? {}
  if (!reference) return []
  const [runtimeKey, directory, sessionId] = JSON.parse(reference) as [string, string, string]
  if (runtimeKey !== getRuntimeKey()) return []
  const pick = (prompts: readonly (readonly PartRecord[])[]) =>
    attachments.flatMap(({ filename }) => {
      return prompts.flat().findLast((part): part is FilePart => part.type === 'file' && part.filename === filename) ?? []
    })
  const { message = {}, part = {} } = openChildStore(directory)?.getState() ?? {}
  const held = pick((message[sessionId] ?? []).flatMap(({ id, role }) => (role === 'user' ? [part[id] ?? []] : [])))
  if (held.length === attachments.length) return held
  return opencodeClient.getSessionMessages(sessionId, { limit: searchedMessages, partShells: true }, directory).then(
    ({ items }) => pick(items.flatMap(({ info, parts }) => (info.role === 'user' ? [parts] : []))),
    () => held,
  )
}
