/*
 * Finds which session belongs to a subagent's call. A session named by the call itself is taken
 * first; only a running call that names none is matched against the sessions in the store. A wrong
 * match would open or stop another subagent, so the matching gives undefined unless exactly one
 * session is left.
 */
import { useMemo } from 'react'
import { isSubagentTool } from '../../../lib/tool-names'
import type { PartRecord, SessionRecord, ToolPart } from '../../../runtime/opencode/records'
import { firstText, getSubagentChildSessionId, metadataOf } from '../../../runtime/opencode/tool-calls/tool-call-readers'
import { useChildStoreSelector } from '../../../sync/sync-hooks'
import { findChildSessionIdInOutput } from '../outputs/output-parsers'

type SubagentCall = {
  sessions: readonly SessionRecord[]
  parentSessionID: string
  startedAt: number
  agent?: string
  description?: string
  siblingParts: readonly PartRecord[]
  partID: string
}

/** The one session that can belong to a running call which does not name it yet. In doubt none. */
export function matchSubagentSession({ sessions, parentSessionID, startedAt, agent, description, siblingParts, partID }: SubagentCall) {
  // Sessions that other subagent calls of the message already name. The call's own part is left
  // out, so it cannot rule out its own session.
  const claimed = new Set(
    siblingParts.map((part) => {
      return part.type === 'tool' && part.id !== partID && isSubagentTool(part.tool)
        ? getSubagentChildSessionId(metadataOf(part))
        : undefined
    }),
  )
  // A missing agent on either side does not exclude a session, and one created in the same
  // millisecond as the start still counts.
  const candidates = sessions.filter((session) => {
    const isOfAgent = !agent || !session.agent || session.agent === agent
    return session.parentID === parentSessionID && session.time.created >= startedAt && isOfAgent && !claimed.has(session.id)
  })
  // A lone candidate is taken whatever its title. Among several the title must equal the
  // description: with titles 'a' and 'Task' the second wins, with 'Task' twice neither does, and
  // without a description none remains.
  const left = candidates.length === 1 ? candidates : candidates.filter(({ title }) => description && title === description)
  return left.length === 1 ? left[0]!.id : undefined
}

export function useSubagentChildSessionId(part: ToolPart, directory: string | undefined): string | undefined {
  const { id, sessionID, messageID, state } = part
  const output = 'output' in state ? (state.output ?? '') : ''
  // Asked in this order: the metadata, the output text, then the input, which may carry the id of
  // a session.
  const named = getSubagentChildSessionId(metadataOf(part)) ?? findChildSessionIdInOutput(output) ?? firstText(state.input, 'sessionID')
  // Undefined once the session is named or the call is not running. Both selectors below then
  // yield undefined, so store changes no longer render this card again.
  const running = !named && state.status === 'running' ? state : undefined
  const sessions = useChildStoreSelector((store) => running && store.session, directory)
  const siblingParts = useChildStoreSelector((store) => running && store.part[messageID], directory)
  const guessed = useMemo(() => {
    if (!running || !sessions) return undefined
    const [agent, description] = [firstText(running.input, 'agent'), firstText(running.input, 'description')]
    const call = { parentSessionID: sessionID, partID: id, startedAt: running.time.start, agent, description }
    return matchSubagentSession({ ...call, sessions, siblingParts: siblingParts ?? [] })
  }, [running, sessions, siblingParts, sessionID, id])
  return named ?? guessed
}
