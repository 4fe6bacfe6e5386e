import type { SessionInfo } from '@opencode/client'
import { HttpFailure } from '../../http/failure'
import { askOpenCode, sessionPath } from '../ask-opencode'
import type { OpenCodeLink } from '../link/open-code-link'

/** What OpenCode works on at this moment. Rejects when it has trouble telling. */
export async function readSessionsAtWork(openCode: OpenCodeLink): Promise<SessionInfo[]> {
  const active = await readIfKnown<Record<string, unknown>>(openCode, '/api/session/active')
  const sessions = await Promise.all(Object.keys(active ?? {}).map((id) => readIfKnown<SessionInfo>(openCode, sessionPath(id))))
  return sessions.filter((session) => session !== null)
}

/** Null: OpenCode knows no such thing, or not any more. */
async function readIfKnown<Data>(openCode: OpenCodeLink, path: string): Promise<Data | null> {
  try {
    return (await askOpenCode<{ data: Data }>(openCode, path, { whenUnknown: 'OpenCode doesn’t know this.' })).data
  } catch (error) {
    if (error instanceof HttpFailure && error.status === 404) return null
    throw error
  }
}
