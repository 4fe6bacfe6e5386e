import type { FormAnswer, PermissionReply } from '@opencode/client'
import { opencodeClient } from '../../runtime/opencode/client'
import { captureRuntime } from '../../runtime/runtime-guard'
import { PendingRequestsDraft, usePendingRequestsStore } from '../../sync/requests/pending-requests-store'
import { findRequestDirectory, isSettled, removeFormRequestLocally, removePermissionRequestLocally } from './open-requests'

// The user's answers to the agent. Each rejects when it did not arrive, and the request then stays.

type Settled = 'permissions' | 'forms'

/** A request that somebody else has answered meanwhile is settled, too: then the result is false. */
async function settle(
  list: Settled,
  sessionId: string,
  requestId: string,
  send: (directory: string | null) => Promise<unknown>,
): Promise<boolean> {
  const runtime = captureRuntime()
  const held = usePendingRequestsStore.getState().bySession.get(sessionId)
  const kind = list === 'permissions' ? 'permission' : 'form'
  let wasOpen = true
  try {
    await send(findRequestDirectory(kind, sessionId, requestId) ?? held?.directory ?? null)
  } catch (error) {
    if (!isSettled(error)) throw error
    wasOpen = false
  }
  if (!runtime.isCurrent()) return wasOpen
  if (list === 'permissions') removePermissionRequestLocally(requestId)
  else removeFormRequestLocally(requestId)
  const draft = new PendingRequestsDraft()
  draft.settle(list, sessionId, requestId)
  draft.publish()
  return wasOpen
}

export function respondToPermission(sessionId: string, requestId: string, reply: PermissionReply): Promise<boolean> {
  return settle('permissions', sessionId, requestId, (directory) => {
    return opencodeClient.replyToPermission(sessionId, requestId, reply, { directory })
  })
}

/** `answers` by the key of the form's field. */
export function answerForm(sessionId: string, formId: string, answers: FormAnswer): Promise<boolean> {
  return settle('forms', sessionId, formId, (directory) => opencodeClient.replyToForm(sessionId, formId, answers, directory))
}

export function dismissForm(sessionId: string, formId: string): Promise<boolean> {
  return settle('forms', sessionId, formId, (directory) => opencodeClient.cancelForm(sessionId, formId, directory))
}
