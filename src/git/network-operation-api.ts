import {
  hasOperationEnded, networkOperationSchema, plannedTargetOf, type NetworkOperation, type NetworkOperationTarget, type Transfer,
} from '../contract/git-network'
import { callServer } from '../runtime/call-server'
import { captureRuntime } from '../runtime/runtime-guard'

// Whatever talks to a remote is planned, then executed. Every answer is checked: a confused or replaced server must not pass
// off another operation as this one.

const base = '/api/git/network-operations'

async function call(path: string, method: string, body?: object): Promise<NetworkOperation> {
  const runtime = captureRuntime()
  const operation = await callServer(base + path, networkOperationSchema, { method, body, failure: 'Git network operation failed' })
  if (!runtime.isCurrent()) throw new Error('Git network operation response belongs to a stale runtime')
  return operation
}

const isSame = (one: object, other: object) => JSON.stringify(one) === JSON.stringify(other)

export async function planNetworkOperation(target: NetworkOperationTarget): Promise<NetworkOperation> {
  const plan = await call('', 'POST', target)
  const isAsAsked = plan.state === 'planned' && plan.transport.mode === target.transportMode && isSame(plan.target, plannedTargetOf(target))
  if (!isAsAsked) throw new Error('Malformed Git network operation plan response')
  return plan
}

export function getNetworkOperation(operationId: string): Promise<NetworkOperation> {
  return call(`/${encodeURIComponent(operationId)}`, 'GET')
}

export async function refreshNetworkOperation(known: NetworkOperation): Promise<NetworkOperation> {
  return checkNetworkOperationAnswer(known, await getNetworkOperation(known.operationId))
}

/** Answers when it has ended, however long that takes. */
export async function executeNetworkOperation(known: NetworkOperation): Promise<NetworkOperation> {
  return checkNetworkOperationAnswer(known, await call(`/${encodeURIComponent(known.operationId)}/execute`, 'POST'))
}

export async function cancelNetworkOperation(known: NetworkOperation): Promise<NetworkOperation> {
  return checkNetworkOperationAnswer(known, await call(`/${encodeURIComponent(known.operationId)}/cancel`, 'POST'))
}

export class MalformedOperationError extends Error {
  constructor() {
    super('Malformed Git network operation response')
  }
}

/** It is the same operation of the same server, no step was undone, and what had ended has not changed. */
export function checkNetworkOperationAnswer<Operation extends NetworkOperation | Transfer>(known: Operation, fresh: Operation): Operation {
  const essence = ({ operationId, runtimeIdentity, transport, target }: Operation) => {
    return [operationId, runtimeIdentity, transport, target]
  }
  const keptSteps = known.completedSteps.every((step) => fresh.completedSteps.includes(step))
  const keptEnd = !hasOperationEnded(known) || known.state === fresh.state
  if (!isSame(essence(known), essence(fresh)) || !keptSteps || !keptEnd) throw new MalformedOperationError()
  return fresh
}
