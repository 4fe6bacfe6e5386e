import type { PromptFileAttachment, SessionInboxInfo, SessionMessageInfo } from '@opencode/client'
import { type LeftOutFile, sentFilePath } from '../../../src/contract/opencode'
import type { OpenCodeEvent } from '../link/open-code-link'
import { makeHarmless } from '../proxy'

// A photo takes minutes on a phone's line, and everything behind it waits. So windows only hear where it lies, and fetch it when
// somebody looks at it.

/** In letters. Shorter files are sooner here than asked for. */
const longestData = 40_000

type Place = { session: string; message: string }

/** Answers the prompt itself when all its files are short. */
function withoutLongFiles<Prompt extends { files?: PromptFileAttachment[] }>(prompt: Prompt, place: Place): Prompt {
  if (!prompt.files?.some(isLong)) return prompt
  const files = prompt.files.map((file, index) => {
    if (!isLong(file)) return file
    const query = new URLSearchParams({ ...place, file: String(index), bytes: String(Buffer.byteLength(file.data, 'base64')) })
    return { ...file, data: '', address: `${sentFilePath}?${query}` } satisfies LeftOutFile
  })
  return { ...prompt, files }
}

const isLong = ({ data }: PromptFileAttachment) => data?.length > longestData

export function leaveFilesOutOfMessage(message: SessionMessageInfo, session: string): SessionMessageInfo {
  return message.type === 'user' ? withoutLongFiles(message, { session, message: message.id }) : message
}

export function leaveFilesOutOfInbox(item: SessionInboxInfo): SessionInboxInfo {
  if (item.type !== 'user') return item
  return { ...item, payload: withoutLongFiles(item.payload, { session: item.sessionID, message: item.id }) }
}

/** Answers the event itself when there is nothing to leave out. */
export function leaveFilesOutOfEvent(event: OpenCodeEvent): OpenCodeEvent {
  if (event.type !== 'session.inbox.enqueued') return event
  const { sessionID, inboxID, item } = event.data as { sessionID: string; inboxID: string; item: SessionInboxInfo }
  if (item.type !== 'user') return event
  const payload = withoutLongFiles(item.payload, { session: sessionID, message: inboxID })
  return payload === item.payload ? event : { ...event, data: { ...event.data, item: { ...item, payload } } }
}

/** What a prompt brought along never changes. Opened by its address it must not act as a page of ours. */
export function answerSentFile({ data, mime }: PromptFileAttachment): Response {
  const isPicture = /^image\/[\w.+-]+$/.test(mime)
  const headers = {
    'content-type': isPicture ? mime : 'application/octet-stream',
    'cache-control': 'private, max-age=31536000, immutable',
    ...(!isPicture && { 'content-disposition': 'attachment' }),
  }
  return makeHarmless(new Response(Buffer.from(data, 'base64'), { headers }))
}
