/*
 * Runs one clone at a time and turns its course into a state for the dialog to draw. A new clone
 * and an unfinished one both go through `run`, which holds the abort controller, passes on
 * reported operations and turns a failure into a state. An earlier clone takes precedence: `start`
 * follows it instead of beginning its own.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { hasOperationEnded, type NetworkOperation } from '../../contract/git-network'
import { CloneRefusedError } from '../../git/cloning/clone-notes'
import {
  CloneError,
  cloneRepository,
  findUnfinishedClone,
  followClone,
  type ClonePlace,
  type CloneStatus,
  type CloneWatch,
} from '../../git/cloning/clone-repository'
import { askToTrustHost } from '../../git/identities/trust-host'
import { translateNow } from '../../i18n/translate-now'
import { explainFailure } from '../../sessions/describe-failure'

export type CloneState =
  | { step: 'idle' }
  | { step: 'running'; operation: NetworkOperation | null; isCancelling: boolean }
  | { step: 'failed'; sentence: string; detail?: string }
  /** A clone that was begun before this dialog opened. */
  | { step: 'finished-earlier'; name: string }

/** The clone of the dialog. While `isShown`, one that an earlier page left running is followed to its end. */
export function useClone(isShown: boolean) {
  const [state, setState] = useState<CloneState>({ step: 'idle' })
  // Doubles as the lock of `run`. It is a ref because a second call must see it at once, not after
  // the next render.
  const stop = useRef<AbortController | null>(null)

  async function run(work: (watch: CloneWatch) => Promise<CloneStatus>): Promise<CloneStatus | null> {
    if (stop.current) return null
    const { signal } = (stop.current = new AbortController())
    // Reads the signal each time, so a report that arrives after `cancel` doesn't reset
    // `isCancelling`.
    const onOperation = (operation: NetworkOperation | null) => setState({ step: 'running', operation, isCancelling: signal.aborted })
    onOperation(null)
    try {
      const status = await work({ signal, onOperation })
      setState({ step: 'idle' })
      return status
    } catch (error) {
      setState({ step: 'failed', ...describeFailure(error) })
      return null
    } finally {
      // Needed after failure, too: while this is set, `run` turns down further work.
      stop.current = null
    }
  }

  // Gives null even on success, so that `start` doesn't pass an earlier clone off as the requested
  // one.
  async function resume(operation: NetworkOperation): Promise<null> {
    const status = await run((watch) => followClone(operation, watch))
    if (status && status !== 'cancelled') setState({ step: 'finished-earlier', name: operation.target.destination.displayName })
    return null
  }

  // Lets the effect call the latest `resume` without depending on it, so it runs again only when
  // `isShown` changes.
  const onFound = useEffectEvent(resume)
  useEffect(() => {
    if (isShown)
      findUnfinishedClone().then(
        (operation) => operation && onFound(operation),
        () => {},
      )
  }, [isShown])

  return {
    state,
    /** Null: it failed, or an earlier one came first; the state says which. */
    async start(place: ClonePlace): Promise<CloneStatus | null> {
      // Asked again, as the lookup on opening may not have answered yet. If this one fails, the
      // new clone goes ahead.
      const earlier = await findUnfinishedClone().catch(() => null)
      if (earlier) return resume(earlier)
      return run((watch) =>
        cloneRepository(place, watch).catch(async (error: unknown) => {
          if (!(error instanceof CloneError) || error.operation.error?.code !== 'UNKNOWN_HOST') throw error
          // If the host isn't trusted, the first error goes on and ends up as the `untrusted`
          // sentence.
          if (!(await askToTrustHost({ address: place.remoteUrl }))) throw error
          // The second try lies outside this catch, so the question is asked once per start.
          return cloneRepository(place, watch)
        }),
      )
    },
    forgetFailure() {
      setState((known) => (known.step === 'failed' ? { step: 'idle' } : known))
    },
    cancel() {
      stop.current?.abort()
      setState((known) => (known.step === 'running' ? { ...known, isCancelling: true } : known))
    },
  }
}

function describeFailure(error: unknown): { sentence: string; detail?: string } {
  if (error instanceof CloneRefusedError) {
    return { sentence: translateNow(`directoryExplorerDialog.clone.refused.${error.problem}`) }
  }
  const operation = error instanceof CloneError ? error.operation : null
  // Comes before the codes: while the operation hasn't ended, its outcome is unknown, not failed.
  if (operation && !hasOperationEnded(operation)) return { sentence: translateNow('directoryExplorerDialog.clone.unknown') }
  const code = operation?.error?.code
  if (code === 'UNKNOWN_HOST') return { sentence: translateNow('directoryExplorerDialog.clone.untrusted') }
  const kind = code === 'AUTHENTICATION_REQUIRED' ? 'accessRefused' : code === 'UNREACHABLE' ? 'unreachable' : 'failed'
  return { sentence: translateNow(`directoryExplorerDialog.clone.${kind}`), detail: explainFailure(error) }
}
