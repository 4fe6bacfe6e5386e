/*
 * Lets the user pick further models for an existing prompt and hands them to the caller. The picks
 * live in a parallel draft of its own, whose prompt text is never used; the buttons to start and
 * to cancel show only while it holds at least one attempt.
 */
import { useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { ModelChips } from '../composer/model-chips'
import { countAttempts, createParallelDraft } from '../composer/parallel-draft'
import { type LaneModel, planLanes } from '../launch/plan-lanes'

/**
 * `onAsk` gets a model once per attempt, so a count of 3 arrives as three equal entries. Its
 * promise has to reject when something could not begin: fulfilment empties the choice.
 */
type AskMoreProps = { directory: string; isBusy: boolean; onAsk(models: readonly LaneModel[]): Promise<void> }

/** More models for a prompt. Each costs money, so none begins by being picked. */
export function AskMore({ directory, isBusy, onAsk }: AskMoreProps) {
  const { t } = useI18n()
  const [draft, setDraft] = useState(() => createParallelDraft(null))
  const count = countAttempts(draft)
  const clear = () => setDraft(createParallelDraft(null))
  return (
    <div className="flex flex-wrap items-center gap-1.5">
      <ModelChips
        draft={draft}
        directory={directory}
        addLabel={count === 0 ? t('multirun.overview.addModel.action') : undefined}
        onChange={setDraft}
      />
      {count > 0 && (
        <>
          {/* What could not begin stays chosen. */}
          <Button size="sm" disabled={isBusy} onClick={() => void onAsk(planLanes(draft).map(({ model }) => model)).then(clear, () => {})}>
            {t('multirun.ask.start', { count })}
          </Button>
          <Button variant="ghost" size="sm" disabled={isBusy} onClick={clear}>
            {t('multirun.overview.cancel')}
          </Button>
        </>
      )}
    </div>
  )
}
