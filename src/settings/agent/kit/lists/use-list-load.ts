import { useEffect, useState } from 'react'
import { explainFailure } from '../../../../sessions/describe-failure'
import { followStream } from '../../../../sync/events/event-followers'

type WhyFailed = (directory: string | null) => unknown

/**
 * Loads the list of a store when the page opens or goes to another project. What the store holds already shows at once. `whyFailed`: for
 * lists that one damaged file can keep from being read.
 */
export function useListLoad(load: (directory: string | null) => Promise<boolean>, directory: string | null, whyFailed?: WhyFailed) {
  const [answer, setAnswer] = useState<{ directory: string | null; isLoaded: boolean } | null>(null)
  const [attempt, setAttempt] = useState(0)
  useEffect(() => {
    let isCurrent = true
    void load(directory).then((isLoaded) => isCurrent && setAnswer({ directory, isLoaded }))
    return () => {
      isCurrent = false
    }
  }, [load, directory, attempt])
  const known = answer?.directory === directory ? answer : null
  const hasFailed = known?.isLoaded === false
  // The server may only have been away.
  useEffect(() => {
    return hasFailed ? followStream(({ type }) => type === 'connected' && setAttempt((count) => count + 1)) : undefined
  }, [hasFailed])
  const error = hasFailed ? whyFailed?.(directory) : undefined
  return {
    isLoading: known === null,
    hasFailed,
    problem: error === undefined ? null : explainFailure(error),
    onRetry() {
      setAnswer(null)
      setAttempt(attempt + 1)
    },
  }
}
