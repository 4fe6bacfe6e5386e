import { useEffect, useState } from 'react'

/** Whether what is missing may still be on its way: not after `longest` milliseconds. Another `key` begins anew. */
export function useAwaited(isMissing: boolean, key: string | null, longest: number): boolean {
  const [givenUp, setGivenUp] = useState<{ key: string | null } | null>(null)
  useEffect(() => {
    if (!isMissing) return undefined
    const timer = setTimeout(() => setGivenUp({ key }), longest)
    return () => clearTimeout(timer)
  }, [isMissing, key, longest])
  return isMissing && givenUp?.key !== key
}
