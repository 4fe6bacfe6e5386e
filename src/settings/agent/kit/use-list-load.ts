import { useEffect, useState } from 'react'

/** Loads the list of a store when the page opens or goes to another project. What the store holds already shows at once. */
export function useListLoad(load: (directory: string | null) => Promise<boolean>, directory: string | null) {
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
  return {
    isLoading: known === null,
    hasFailed: known?.isLoaded === false,
    onRetry() {
      setAnswer(null)
      setAttempt(attempt + 1)
    },
  }
}
