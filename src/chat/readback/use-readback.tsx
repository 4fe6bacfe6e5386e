import { type ReactNode, useCallback, useEffect, useId, useRef } from 'react'
import { lateModule } from '../../ui/late-module'
import { lateView } from '../../ui/late-view'
import { useReadbackStore } from './readback-store'

const lateReadback = lateModule(() => import('./request-readback'), { isOnDemand: true })
const ReadbackPanel = lateView(() => import('./readback-panel').then((module) => module.ReadbackPanel))

type ReadbackOptions = {
  enabled: boolean
  sessionId: string | null | undefined
  directory: string | null | undefined
  /** What the composer holds by now. */
  readWritten(): string
  /** Sends the text without reading it back again. `readText`: what was read. */
  onAccept(text: string, readText: string): void
}

type Readback = {
  /** True: the prompt is being read back, and must not be sent now. */
  intercept(text: string, options?: { force?: boolean }): boolean
  panel: ReactNode
}

/** A step between pressing send and sending: a small model says how it understands the prompt. */
export function useReadback({ enabled, sessionId, directory, readWritten, onAccept }: ReadbackOptions): Readback {
  const owner = useId()
  const pending = useReadbackStore((state) => (state.pending?.owner === owner ? state.pending : null))
  const request = useRef<AbortController | null>(null)

  const dismiss = useCallback(() => {
    request.current?.abort()
    const readback = useReadbackStore.getState()
    if (readback.pending?.owner === owner) readback.clear()
  }, [owner])

  // A reading made for one chat must not be sent into another.
  useEffect(() => dismiss, [dismiss, sessionId, directory])

  const read = useCallback(
    async (prompt: string) => {
      request.current?.abort()
      const { signal } = (request.current = new AbortController())
      const { start, finish } = useReadbackStore.getState()
      start(owner, prompt)
      const module = await lateReadback.load()
      const model = module?.chooseReadbackModel(sessionId)
      const ask = async () => {
        if (!module) return { kind: 'failed' as const }
        if (!model) return { kind: 'unconfigured' as const }
        return module.requestReadback({ prompt, digest: module.buildReadbackDigest(sessionId, directory), sessionId, model, signal })
      }
      const result = await ask()
      if (!signal.aborted && useReadbackStore.getState().pending?.owner === owner) finish(result)
    },
    [owner, sessionId, directory],
  )

  const intercept = useCallback(
    (text: string, { force = false } = {}) => {
      if (!(enabled || force) || !text.trim()) {
        dismiss()
        return false
      }
      void read(text.trim())
      return true
    },
    [enabled, read, dismiss],
  )

  function accept(text: string): void {
    const { pending } = useReadbackStore.getState()
    if (pending?.owner !== owner) return
    dismiss()
    onAccept(text, pending.originalText)
  }

  const panel = pending && <ReadbackPanel pending={pending} readWritten={readWritten} onAccept={accept} onRead={read} onDismiss={dismiss} />
  return { intercept, panel }
}
