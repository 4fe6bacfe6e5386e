import type { AgentInfo, PermissionEffect, PermissionReply } from '@opencode/client'
import { matchesWildcards } from '../../src/lib/wildcards'
import { isOwnHost, readTypedAddress } from '../../src/lib/typed-address'
import type { AgentToolContext, SessionCall } from '../agent-tools/agent-tool'
import { askOpenCode, readOpenCodeData, sessionPath } from '../opencode/ask-opencode'

/** The rules for what OpenCode's own tool fetches. */
const action = 'webfetch'

/**
 * Opening a page also tells its server something: all that the address holds. So what leads beyond this machine needs the same permission
 * as fetching it, which OpenCode decides on or asks the user for. Answers the address as it was judged.
 */
export async function askForAddress(
  typed: string,
  { services: { openCode }, folder, signal }: Pick<AgentToolContext, 'services' | 'folder' | 'signal'>,
  call: SessionCall | null,
): Promise<string> {
  const url = readTypedAddress(typed)
  // The window says what is wrong with the first.
  if (!url || isOwnHost(url.hostname)) return typed
  const address = url.href
  if (!call) {
    const agents = await readOpenCodeData<AgentInfo[]>(openCode, '/api/agent', folder ?? null)
    const isFree = agents.every(({ hidden, permissions }) => {
      return (
        hidden ||
        permissions.findLast((rule) => matchesWildcards(rule.action, action) && matchesWildcards(rule.resource, address))?.effect ===
          'allow'
      )
    })
    if (!isFree)
      throw new Error(
        'Not every agent may open this address, and nobody can tell which one asks. Call this tool by itself, not out of a script.',
      )
    return address
  }

  const path = `${sessionPath(call.sessionID)}/permission`
  const replies = new Map<string, PermissionReply>()
  const changes = new EventTarget()
  const stop = openCode.onEvent(({ type, data }) => {
    if (type !== 'permission.replied' || data.sessionID !== call.sessionID) return
    replies.set(String(data.requestID), data.reply as PermissionReply)
    changes.dispatchEvent(new Event('reply'))
  })
  const giveUp = () => changes.dispatchEvent(new Event('reply'))
  signal.addEventListener('abort', giveUp)
  try {
    const body = { action, resources: [address], save: [address], metadata: { url: address } }
    const {
      data: { id, effect },
    } = await askOpenCode<{ data: { id: string; effect: PermissionEffect } }>(openCode, path, { method: 'POST', body })
    if (effect === 'deny') throw new Error(`The rules for "${action}" forbid you this address.`)
    if (effect === 'allow') return address
    while (!replies.has(id) && !signal.aborted) await new Promise((resolve) => changes.addEventListener('reply', resolve, { once: true }))
    if (!replies.has(id)) {
      // Nobody should be asked any more.
      await askOpenCode(openCode, `${path}/${encodeURIComponent(id)}/reply`, { method: 'POST', body: { decision: 'reject' } }).catch(
        () => {},
      )
      throw new Error('The call was stopped.')
    }
    if (replies.get(id) === 'reject') throw new Error('The user does not want you to open this address.')
    return address
  } finally {
    stop()
    signal.removeEventListener('abort', giveUp)
  }
}
