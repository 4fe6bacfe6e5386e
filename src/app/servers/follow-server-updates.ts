import type { UpdateCheckResult } from '../../contract/updates'
import { captureRuntime } from '../../runtime/runtime-guard'
import { explainFailure } from '../../sessions/describe-failure'
import { fetchServerUpdateCheck } from '../../shell/updates/update-check'

export type ServerUpdate = { info: UpdateCheckResult | null; isChecking: boolean; error: string | null }

export const unknownUpdate: ServerUpdate = { info: null, isChecking: false, error: null }

const firstDelay = 3_000
const interval = 3_600_000

/** Looks now and then whether there is a newer version of the window's server, until the answered function is called. */
export function followServerUpdates(tell: (update: ServerUpdate) => void): () => void {
  const runtime = captureRuntime()
  let isOver = false
  let last = unknownUpdate
  const tellIfCurrent = (update: ServerUpdate) => {
    last = update
    if (!isOver && runtime.isCurrent()) tell(update)
  }
  const check = async () => {
    // Nobody would see it. The next look comes in its time.
    if (document.visibilityState === 'visible') {
      tellIfCurrent({ ...last, isChecking: true })
      await fetchServerUpdateCheck().then(
        (info) => tellIfCurrent({ ...unknownUpdate, info }),
        (error: unknown) => tellIfCurrent({ ...unknownUpdate, error: explainFailure(error) }),
      )
    }
    if (!isOver) timer = setTimeout(check, interval)
  }
  let timer = setTimeout(check, firstDelay)
  return () => {
    isOver = true
    clearTimeout(timer)
  }
}
