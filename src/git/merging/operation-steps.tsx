/*
 * Keeps and shows a log of steps that run one after the other. `begin` adds a running row, `end`
 * settles it as done or failed, and `drop` takes it away without a trace; the list draws whatever
 * rows are left.
 */
import { useState } from 'react'
import { Icon } from '../../ui/icons/icon'
import { Spinner } from '../../ui/spinner'

/**
 * `text` is also the key of the row in the list, so it has to differ among the steps of one run.
 */
type Step = { text: string; state: 'running' | 'done' | 'failed'; reason?: string }

/** What is done one after the other. `end` is told why the step failed, if it did. */
export function useOperationSteps() {
  const [steps, setSteps] = useState<readonly Step[]>([])
  // The update builds on the latest rows, so a long async run may go on using the functions of the
  // render in which it began.
  const begin = (text: string) => setSteps((known) => [...known, { text, state: 'running' }])
  const end = (reason?: string) =>
    setSteps((known) =>
      known.map((step) => {
        // Settled rows stay as they are, and without a running one nothing changes. An empty
        // reason still means failed, as just `undefined` means done.
        return step.state === 'running' ? { ...step, state: reason === undefined ? 'done' : 'failed', reason } : step
      }),
    )
  /** The running step was not done after all. */
  const drop = () => setSteps((known) => known.filter(({ state }) => state !== 'running'))
  return { steps, begin, end, drop, clear: () => setSteps([]) }
}

export function OperationSteps({ steps }: { steps: readonly Step[] }) {
  if (steps.length === 0) return null
  return (
    <ol role="status" className="grid max-h-48 gap-1.5 overflow-y-auto rounded-md border px-2.5 py-2">
      {steps.map(({ text, state, reason }) => (
        <li key={text} className="flex gap-2">
          <span className="flex h-[1.5em] shrink-0 items-center">
            {state === 'running' && <Spinner />}
            {state === 'done' && <Icon name="check" className="size-3.5 text-success" />}
            {state === 'failed' && <Icon name="error-warning" className="size-3.5 text-error" />}
          </span>
          <span className="min-w-0 wrap-anywhere">
            {text}
            {reason && (
              <span className="block whitespace-pre-line text-error">
                <bdi>{reason}</bdi>
              </span>
            )}
          </span>
        </li>
      ))}
    </ol>
  )
}
