import { useEffect, useState } from 'react'

/** Whether what asks has been on screen for so many milliseconds, for words about what is mostly over before anybody could read them. */
export function useHasLasted(milliseconds: number): boolean {
  const [hasLasted, setLasted] = useState(false)
  useEffect(() => {
    const timer = setTimeout(() => setLasted(true), milliseconds)
    return () => clearTimeout(timer)
  }, [milliseconds])
  return hasLasted
}
