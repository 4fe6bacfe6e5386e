import { hasOperationEnded, type NetworkOperation } from '../../contract/git-network'
import { ServerCallError } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { MalformedOperationError } from '../network/check-answer'
import { cancelClone, executeClone, getClone, planClone, refreshClone } from './clone-api'
import { cloneNotes } from './clone-notes'

const progressInterval = 300

/** The clone failed. Without an `operation.error` its end could not be learned: it may still run. */
export class CloneError extends Error {
  constructor(readonly operation: NetworkOperation) {
    super(operation.error?.message ?? 'The state of the clone could not be read')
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
  cloneNotes.assertNone(runtimeKey)
  const plan = await planClone({ operation: 'clone', ...place, transportMode: 'system', unverifiedConfirmed: true })
  cloneNotes.add(runtimeKey, plan)
  return followClone(plan, watch)
}

/** Runs a planned clone to its end, or joins one that runs. */
export async function followClone(known: NetworkOperation, { signal, onOperation }: CloneWatch): Promise<CloneStatus> {
  const runtime = captureRuntime()
  let isFollowing = true
  const cancel = () => void (runtime.isCurrent() && cancelClone(known).catch(() => {}))
  const progress = setInterval(() => {
    if (runtime.isCurrent())
      refreshClone(known).then(
        (fresh) => isFollowing && onOperation(fresh),
        () => {},
      )
  }, progressInterval)
  signal.addEventListener('abort', cancel)
  onOperation(known)
  try {
    const ended = await (signal.aborted ? cancelClone : executeClone)(known).catch((error: unknown) => {
      if (error instanceof MalformedOperationError || !runtime.isCurrent()) throw error
      // A lost connection does not stop it.
      return refreshClone(known).catch(() => known)
    })
    if (hasOperationEnded(ended)) cloneNotes.remove(ended.operationId)
    if (ended.state === 'succeeded' || ended.state === 'cancelled') return ended.state
    if (ended.state === 'partial' && ended.completedSteps.includes('checked-out')) return 'setup-required'
    throw new CloneError(ended)
  } finally {
    isFollowing = false
    clearInterval(progress)
    signal.removeEventListener('abort', cancel)
  }
}

/** A clone that this browser began and whose end it has not seen: the page was closed, or the connection lost. */
export async function findUnfinishedClone(): Promise<NetworkOperation | null> {
  const { runtimeKey } = captureRuntime()
  const note = cloneNotes.find(runtimeKey)
  if (!note) return null
  const operation = await getClone(note.operationId).catch((error: unknown) => {
    if (error instanceof ServerCallError && error.status === 404) return null
    throw error
  })
  if (operation && cloneNotes.matches(note, runtimeKey, operation)) return operation
  cloneNotes.remove(note.operationId)
  return null
}
