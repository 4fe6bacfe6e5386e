/*
 * Shows one notice for the state of a clone: nothing when idle, a sentence when it finished
 * earlier or failed, and otherwise a progress bar. The phases each report their own percentage,
 * which is mapped to one stretch of a common bar so that it does not start over with a new phase.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { Spinner } from '../../ui/spinner'
import type { CloneState } from './use-clone'

/** Which stretch of the bar each phase fills, in percent. */
const stretches = { receiving: [0, 80], resolving: [80, 92], checkout: [92, 100] } as const

/** How far the clone is, or how it ended. */
export function CloneNotice({ state }: { state: CloneState }) {
  const { t } = useI18n()
  if (state.step === 'idle') return null
  if (state.step === 'finished-earlier') {
    const text = t('directoryExplorerDialog.clone.finishedEarlier', { name: state.name })
    return (
      <p role="status" className="rounded-lg border px-3 py-2">
        {text}
      </p>
    )
  }
  if (state.step === 'failed') {
    return (
      <div role="alert" className="rounded-lg border border-error-border bg-error-background px-3 py-2">
        <p className="font-medium">{state.sentence}</p>
        {state.detail && (
          <p dir="auto" className="mt-1 max-h-24 overflow-y-auto font-mono text-meta wrap-anywhere whitespace-pre-wrap">
            {state.detail}
          </p>
        )}
      </div>
    )
  }
  // Missing until the operation reports something. The bar then stands at 0 without
  // `aria-valuenow`, which tells screen readers that the progress is not known.
  const progress = state.operation?.progress
  const [from, to] = progress ? stretches[progress.phase] : [0, 0]
  // Half of 'resolving' gives 80 + 12 * 50 / 100 = 86, half of 'receiving' gives 40.
  const percent = Math.round(from + ((to - from) * (progress?.percent ?? 0)) / 100)
  // Cancelling hides the phase, though the bar keeps its place. Before the first report the label
  // says that it is connecting.
  const label = t(`directoryExplorerDialog.clone.phase.${state.isCancelling ? 'cancelling' : (progress?.phase ?? 'connecting')}`)
  return (
    <div
      role="progressbar"
      aria-label={label}
      aria-valuenow={progress && percent}
      className="flex flex-col gap-2 rounded-lg border px-3 py-2.5"
    >
      <p className="flex items-center gap-2">
        <Spinner />
        {label}
        <bdi className="min-w-0 grow truncate text-meta text-muted-foreground">{state.operation?.target.remote.displayUrl}</bdi>
        {progress && <span className="text-meta text-muted-foreground tabular-nums">{percent} %</span>}
      </p>
      <div className="h-1 overflow-hidden rounded-full bg-active">
        <div
          className="h-full origin-left bg-primary transition-transform duration-200 rtl:origin-right"
          style={{ transform: `scaleX(${percent / 100})` }}
        />
      </div>
    </div>
  )
}
