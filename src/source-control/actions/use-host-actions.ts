import { useState } from 'react'
import type { SourceControlContext } from '../../contract/source-control'
import type { ActResult } from '../../contract/tracker-actions'
import { toast } from '../../ui/toast'
import { act, type HostAction } from '../data/act'

export type ItemActions = {
  /** Of what is under way. */
  busy: HostAction['type'] | null
  /** Null when it failed, which the user is told. `done`: what to say otherwise. */
  run(action: HostAction, texts: { done?: string; failed: string }): Promise<ActResult | null>
}

/** Changes to one item, one at a time. `onChanged` reads it again, also after a failure: it may have changed all the same. */
export function useHostActions(context: SourceControlContext, onChanged: () => Promise<unknown>): ItemActions {
  const [busy, setBusy] = useState<HostAction['type'] | null>(null)
  return {
    busy,
    async run(action, { done, failed }) {
      if (busy) return null
      setBusy(action.type)
      try {
        const result = await act(context, action)
        if (result.notice) toast.warning(done ?? failed, { description: result.notice })
        else if (done) toast.success(done)
        return result
      } catch (error) {
        toast.failure(failed, error)
        return null
      } finally {
        await onChanged().catch(() => {})
        setBusy(null)
      }
    },
  }
}
