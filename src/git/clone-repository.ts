import { hasOperationEnded, type NetworkOperation } from '../contract/git-network'
import { ServerCallError } from '../runtime/call-server'
import { captureRuntime } from '../runtime/runtime-guard'
import {
  cancelNetworkOperation, executeNetworkOperation, getNetworkOperation, MalformedOperationError, planNetworkOperation,
  refreshNetworkOperation,
} from './network-operation-api'
import { networkOperationStore } from './network-operation-store'

const progressInterval = 300

/** The operation failed. Without an `operation.error` its end could not be learned: it may still run. */
export class NetworkOperationError extends Error {
  constructor(readonly operation: NetworkOperation) {
    super(operation.error?.message ?? 'The state of the network operation could not be read')
  }
}

export type CloneWatch = {
  /** Cancels it. */
  signal: AbortSignal
  onOperation(operation: NetworkOperation): void
}

/** "setup-required": the files stand, but not those of all submodules. */
export type CloneStatus = 'succeeded' | 'cancelled' | 'setup-required'

export type ClonePlace = {
  remoteUrl: string
  destinationPath: string
  /** The git identity that signs in, and commits there from then on. Without one, the server's machine signs in its own way. */
  identityId?: string
}

export async function cloneRepository(place: ClonePlace, watch: CloneWatch): Promise<CloneStatus> {
  if (watch.signal.aborted) return 'cancelled'
  const { runtimeKey } = captureRuntime()
  networkOperationStore.assertFree(runtimeKey)
  const plan = await planNetworkOperation({ operation: 'clone', ...place, transportMode: 'system', unverifiedConfirmed: true })
  networkOperationStore.remember(runtimeKey, plan)
  return followClone(plan, watch)
}

/** Runs a planned clone to its end, or joins one that runs. */
export async function followClone(known: NetworkOperation, { signal, onOperation }: CloneWatch): Promise<CloneStatus> {
  const runtime = captureRuntime()
  let isFollowing = true
  const cancel = () => void (runtime.isCurrent() && cancelNetworkOperation(known).catch(() => {}))
  const progress = setInterval(() => {
    if (runtime.isCurrent()) refreshNetworkOperation(known).then((fresh) => isFollowing && onOperation(fresh), () => {})
  }, progressInterval)
  signal.addEventListener('abort', cancel)
  onOperation(known)
  try {
    const ended = await (signal.aborted ? cancelNetworkOperation : executeNetworkOperation)(known).catch((error: unknown) => {
      if (error instanceof MalformedOperationError || !runtime.isCurrent()) throw error
      // A lost connection does not stop it.
      return refreshNetworkOperation(known).catch(() => known)
    })
    if (hasOperationEnded(ended)) networkOperationStore.forget(ended.operationId)
    if (ended.state === 'succeeded' || ended.state === 'cancelled') return ended.state
    if (ended.state === 'partial' && ended.completedSteps.includes('checked-out')) return 'setup-required'
    throw new NetworkOperationError(ended)
  } finally {
    isFollowing = false
    clearInterval(progress)
    signal.removeEventListener('abort', cancel)
  }
}

/** A clone that this browser began and whose end it has not seen: the page was closed, or the connection lost. */
export async function findUnfinishedClone(): Promise<NetworkOperation | null> {
  const { runtimeKey } = captureRuntime()
  const reference = networkOperationStore.findClone(runtimeKey)
  if (!reference) return null
  const operation = await getNetworkOperation(reference.operationId).catch((error: unknown) => {
    if (error instanceof ServerCallError && error.status === 404) return null
    throw error
  })
  if (operation && networkOperationStore.matches(reference, runtimeKey, operation)) return operation
  networkOperationStore.forget(reference.operationId)
  return null
}
