import type { SessionInfo, SessionMessageAssistant, SessionMessageInfo } from '@opencode/client'
import { askOpenCode, sessionPath } from '../ask-opencode'
import type { OpenCodeLink } from '../link/open-code-link'

const messagesPerPage = 200
/** A single turn with more messages than that is counted up to here. */
const mostPages = 10

/** The newest first, up to the one with this id. All of them when there is none. */
export async function readMessagesSince(
  openCode: OpenCodeLink,
  sessionId: string,
  lastId: string,
  pages = mostPages,
): Promise<SessionMessageInfo[]> {
  const found: SessionMessageInfo[] = []
  let query = `limit=${messagesPerPage}&order=desc`
  for (let page = 0; page < pages; page += 1) {
    const { data, cursor } = await askOpenCode<{ data: SessionMessageInfo[]; cursor?: { next?: string } }>(
      openCode,
      `${sessionPath(sessionId)}/message?${query}`,
    )
    const end = data.findIndex(({ id }) => id === lastId)
    found.push(...(end < 0 ? data : data.slice(0, end)))
    if (end >= 0 || !cursor?.next || data.length === 0) break
    query = `limit=${messagesPerPage}&cursor=${encodeURIComponent(cursor.next)}`
  }
  return found
}

/** Of these messages and of the sub-agents that worked at the same time. */
export async function countTokens(openCode: OpenCodeLink, sessionId: string, messages: readonly SessionMessageInfo[]): Promise<number> {
  const since = Math.min(...messages.map(({ time }) => time.created))
  const children = await askOpenCode<{ data: SessionInfo[] }>(openCode, `/api/session?parentID=${encodeURIComponent(sessionId)}&limit=200`)
  const atWork = children.data.filter(({ time }) => time.updated >= since)
  const others = await Promise.all(
    atWork.map(async ({ id }) => {
      const own = (await readMessagesSince(openCode, id, '')).filter(({ time }) => time.created >= since)
      return own.length > 0 ? countTokens(openCode, id, own) : 0
    }),
  )
  return [...messages.filter(isAnswer).map(tokensOf), ...others].reduce((sum, count) => sum + count, 0)
}

export const isAnswer = (message: SessionMessageInfo): message is SessionMessageAssistant => message.type === 'assistant'

function tokensOf({ tokens }: SessionMessageAssistant): number {
  return tokens ? tokens.input + tokens.output + tokens.reasoning : 0
}
