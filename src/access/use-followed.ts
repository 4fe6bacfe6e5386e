import { useCallback, useEffect, useState } from 'react'
import { captureRuntime } from '../runtime/runtime-guard'

export type Followed<Value> = {
  /** Null until the server has answered once. A failure later leaves what is known. */
  value: Value | null
  hasFailed: boolean
  reload: () => Promise<void>
}

/** What the server knows, read again every `period` ms while somebody looks. `read` is known by its identity. */
export function useFollowed<Value>(read: () => Promise<Value>, period: number): Followed<Value> {
  const [value, setValue] = useState<Value | null>(null)
  const [hasFailed, setFailed] = useState(false)
  const reload = useCallback(async () => {
    const runtime = captureRuntime()
    try {
      const answer = await read()
      if (!runtime.isCurrent()) return
      setValue(answer)
      setFailed(false)
    } catch {
      if (runtime.isCurrent()) setFailed(true)
    }
  }, [read])
  useEffect(() => {
    const look = () => void (document.visibilityState === 'visible' && reload())
    const timer = setInterval(look, period)
    queueMicrotask(look)
    return () => clearInterval(timer)
  }, [reload, period])
  return { value, hasFailed, reload }
}
