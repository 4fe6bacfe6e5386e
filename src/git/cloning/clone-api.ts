/*
 * Plans, reads, runs and cancels a clone on the server, with `call` as the one way out.
 * `planClone` comes first, and the operation it returns is the `known` one that later answers are
 * checked against.
 */
import { networkOperationSchema, plannedTargetOf, type NetworkOperation, type NetworkOperationTarget } from '../../contract/git-network'
import { callServer } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { isSameContent } from '../../sync/same-content'
import { checkNetworkOperationAnswer, MalformedOperationError } from '../network/check-answer'

// A clone is planned, then executed.

async function call(path: string, method: string, body?: object): Promise<NetworkOperation> {
  // Captured before the request and asserted after it: an answer that arrives once another server
  // is in use rejects instead of being taken for that server's.
  const runtime = captureRuntime()
  const operation = await callServer(`/api/git/network-operations${path}`, networkOperationSchema, { method, body })
  runtime.assertCurrent()
  return operation
}

export async function planClone(target: NetworkOperationTarget): Promise<NetworkOperation> {
  const plan = await call('', 'POST', target)
  // The answer must be unstarted, use the transport asked for and name the same target. The
  // request is first brought into its planned form by `plannedTargetOf`, since the two are
  // compared by content.
  const isAsAsked =
    plan.state === 'planned' && plan.transport.mode === target.transportMode && isSameContent(plan.target, plannedTargetOf(target))
  if (!isAsAsked) throw new MalformedOperationError()
  return plan
}

/**
 * Takes a bare id, so there is nothing to check the answer against. Whoever holds the operation
 * uses `refreshClone`.
 */
export function getClone(operationId: string): Promise<NetworkOperation> {
  return call(`/${encodeURIComponent(operationId)}`, 'GET')
}

export async function refreshClone(known: NetworkOperation): Promise<NetworkOperation> {
  return checkNetworkOperationAnswer(known, await getClone(known.operationId))
}

/** Answers when it has ended, however long that takes. */
export async function executeClone(known: NetworkOperation): Promise<NetworkOperation> {
  return checkNetworkOperationAnswer(known, await call(`/${encodeURIComponent(known.operationId)}/execute`, 'POST'))
}

export async function cancelClone(known: NetworkOperation): Promise<NetworkOperation> {
  return checkNetworkOperationAnswer(known, await call(`/${encodeURIComponent(known.operationId)}/cancel`, 'POST'))
}
