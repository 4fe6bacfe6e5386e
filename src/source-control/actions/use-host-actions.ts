import { useRef, useState } from 'react'
import type { SourceControlContext } from '../../contract/source-control'
import type { ActResult } from '../../contract/tracker-actions'
import { translateNow } from '../../i18n/translate-now'
import { toast } from '../../ui/toast'
import { act, type HostAction } from '../data/act'

export type ItemActions = {
  /** Also what waits for its turn. Without a type: anything at all. */
  isBusy(type?: HostAction['type']): boolean
  /** Null when it failed, which the user is told. `done`: what to say otherwise. `onAnswer`: the item has still to be read again. */
  run(action: HostAction, texts: { done?: string; failed: string; onAnswer?(result: ActResult): void }): Promise<ActResult | null>
}

/** Changes to one item, one after the other. `onChanged` reads it again, also after a failure: it may have changed all the same. */
export function useHostActions(context: SourceControlContext, onChanged: () => Promise<unknown>): ItemActions {
  const [pending, setPending] = useState<readonly HostAction[]>([])
  const turns = useRef({ last: Promise.resolve() as Promise<unknown>, waiting: new Set<string>() })
  return {
    isBusy: (type) => pending.some((action) => type === undefined || action.type === type),
    async run(action, texts) {
      const { last, waiting } = turns.current
      const key = JSON.stringify(action)
      // A second press means the same.
      if (waiting.has(key)) return null
      waiting.add(key)
      setPending((all) => [...all, action])
      const own = last
        .then(() => runOne(context, action, texts))
        .then((result) => {
          if (result) texts.onAnswer?.(result)
          return result
        })
        .finally(async () => {
          await onChanged().catch(() => {})
          waiting.delete(key)
          setPending((all) => all.filter((other) => other !== action))
        })
      turns.current.last = own
      return own
    },
  }
}

/** Never rejects. */
async function runOne(
  context: SourceControlContext,
  action: HostAction,
  { done, failed }: { done?: string; failed: string },
): Promise<ActResult | null> {
  try {
    const result = await act(context, action)
    // What is merged is merged, whoever did it.
    if (result.replayed && action.type !== 'merge')
      toast.info(translateNow('sourceBoard.toast.replayed'), { description: translateNow('sourceBoard.toast.replayedDescription') })
    else if (result.notice) toast.warning(done ?? failed, { description: result.notice })
    else if (done) toast.success(done)
    return result
  } catch (error) {
    toast.failure(failed, error)
    return null
  }
}
