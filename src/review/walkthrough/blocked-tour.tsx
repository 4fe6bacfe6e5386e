/*
 * Turns a failed attempt at a tour into what the reader sees: a reason and one control that helps.
 * The code of the failure picks an entry of a table, which gives the stem of the text keys and the
 * remedy. The remedy decides between a model field, a new try and a refresh. That control then
 * goes into a short notice above an older tour, or into a placeholder where there is none.
 */
import type { WalkthroughSource } from '../../contract/walkthroughs'
import { useI18n } from '../../i18n/i18n-provider'
import type { Translate } from '../../i18n/translate'
import { Button } from '../../ui/button'
import { PanelNotice } from '../../ui/panel-notice'
import { Placeholder } from '../../ui/placeholder'
import { TourModelField } from './tour-model-field'
import type { TourFailure } from './walkthrough-api'

/**
 * Without null and undefined, so that the table below must name each code: one added to the
 * failure type doesn't compile until it has texts and a remedy here.
 */
type Code = NonNullable<TourFailure['code']>

/** `remedy`: what helps is another model, another try, or another look once something has changed. */
const screens = {
  'no-model': { texts: 'noModel', remedy: 'look' },
  'empty-diff': { texts: 'emptyDiff', remedy: 'look' },
  'only-generated': { texts: 'onlyGenerated', remedy: 'look' },
  'server-unsupported': { texts: 'serverUnsupported', remedy: 'look' },
  'cut-off': { texts: 'cutOff', remedy: 'again' },
  'output-exhausted': { texts: 'outputExhausted', remedy: 'model' },
  'structured-output-unsupported': { texts: 'structuredOutput', remedy: 'model' },
  'context-too-small': { texts: 'contextTooSmall', remedy: 'model' },
} as const satisfies Record<Code, { texts: string; remedy: 'look' | 'again' | 'model' }>

type BlockedTourProps = {
  folder: string
  source: WalkthroughSource
  failure: TourFailure
  /** An older tour shows below: a line is enough. */
  isBeside: boolean
  onRetry: () => void
  onRefresh: () => void
}

/** Why there is no tour, or no newer one, and what helps. */
export function BlockedTour({ folder, source, failure, isBeside, onRetry, onRefresh }: BlockedTourProps) {
  const { t } = useI18n()
  const { code, error, model } = failure
  // A failure without a code has no texts of its own. It gets the general title, the error itself
  // as the body, and a refresh.
  const { texts, remedy } = code ? screens[code] : { texts: null, remedy: 'look' }
  const title = t(texts ? `walkthrough.blocked.${texts}.title` : 'walkthrough.failed')
  // With the remedy 'model' no button is needed, as choosing a model is itself the new try.
  const action =
    remedy === 'model' ? (
      <TourModelField {...{ folder, source }} failed={model} onChosen={onRetry} />
    ) : (
      <Button size="sm" variant="outline" onClick={remedy === 'again' ? onRetry : onRefresh}>
        {t(remedy === 'again' ? 'walkthrough.action.generate' : 'walkthrough.action.refresh')}
      </Button>
    )
  if (isBeside) {
    return (
      <PanelNotice role="alert" tone="warning" actions={action}>
        {texts ? title : error}
      </PanelNotice>
    )
  }
  // Where there was nothing to explain, nothing has gone wrong, so these two aren't drawn as
  // failures.
  const isCalm = code === 'empty-diff' || code === 'only-generated'
  return (
    <Placeholder icon={isCalm ? 'information' : undefined} isFailure={!isCalm} title={title} action={action}>
      {texts ? t(`walkthrough.blocked.${texts}.description`, valuesOf(failure, t)) : error}
    </Placeholder>
  )
}

/**
 * Values for the descriptions. Sizes are told in thousands and rounded up: 12,300 characters
 * become 13, and a size that isn't given becomes 0.
 */
function valuesOf({ model, requiredChars = 0, availableChars = 0 }: TourFailure, t: Translate) {
  return {
    model: model ? `${model.providerID}/${model.modelID}` : t('walkthrough.blocked.anyModel'),
    required: Math.ceil(requiredChars / 1_000),
    available: Math.ceil(availableChars / 1_000),
  }
}
