/*
 * Shows how far the writing of a tour is, as a column in the middle when it stands alone and as a
 * wrapping strip above an older tour otherwise, where the step is an index into the shown stages.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { Icon } from '../../ui/icons/icon'
import { Spinner } from '../../ui/spinner'
import { shownStages } from './use-stage-progress'

/** How far a tour is that is being written. `isAlone`: there is no older one to read meanwhile. */
export function StageList({ step, isAlone }: { step: number; isAlone: boolean }) {
  const { t } = useI18n()
  return (
    <div role="status" aria-label={t('walkthrough.stage.label')} className={isAlone ? 'm-auto' : 'border-b px-3 py-1.5 text-meta'}>
      <ol className={isAlone ? 'flex flex-col gap-3' : 'flex flex-wrap gap-x-4 gap-y-1'}>
        {shownStages.map((stage, index) => (
          <li
            key={stage}
            aria-current={index === step ? 'step' : undefined}
            className={`flex items-center gap-2 ${index === step ? 'text-foreground' : 'text-muted-foreground'}`}
          >
            <span className="grid size-4 place-items-center">{markOf(index, step)}</span>
            {t(`walkthrough.stage.${stage}`)}
          </li>
        ))}
      </ol>
    </div>
  )
}

/**
 * With step 1 the stage at index 0 has a tick, the one at 1 spins and the one at 2 is a dot. A
 * step past the last index ticks the whole list and nothing spins.
 */
function markOf(index: number, step: number) {
  if (index < step) return <Icon name="check" className="size-3.5 text-success" />
  return index === step ? <Spinner className="size-3.5" /> : <span className="size-1.5 rounded-full bg-border-strong" />
}
