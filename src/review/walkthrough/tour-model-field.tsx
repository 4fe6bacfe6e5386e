/*
 * Lets the reader pick the model that writes a tour, as an ordinary option or as the way out of a
 * failure. A pick is kept for this folder and source, and the caller is told afterwards.
 */
import { ModelSelector } from '../../kit/pickers/models/model-selector'
import { canAnswerInForm, useCallableModelProviders } from '../../config/models/callable-providers'
import type { WalkthroughSource } from '../../contract/walkthroughs'
import { useI18n } from '../../i18n/i18n-provider'
import { parseModelReference } from '../../runtime/opencode/model-reference'
import { useSetting } from '../../kit/preferences/setting-values'
import { Button } from '../../ui/button'
import { chooseForTour, useTourChoice } from './walkthrough-choices-store'

/**
 * With a failed model given, the field starts from that one, and the line about the usual model is
 * left out.
 */
type TourModelFieldProps = {
  folder: string
  source: WalkthroughSource
  failed?: { providerID: string; modelID: string }
  onChosen?: () => void
}

/** Which model writes the tour of this change. */
export function TourModelField({ folder, source, failed, onChosen }: TourModelFieldProps) {
  const { t } = useI18n()
  const [usual = ''] = useSetting('walkthroughModelOverride')
  const { model: chosen } = useTourChoice(folder, source)
  const providerIds = useCallableModelProviders()
  // The failed model comes first, then the one chosen for this source, then the usual setting. If
  // none of them gives a reference, both ids stay empty.
  const { providerID: providerId = '', modelID: modelId = '' } = failed ?? parseModelReference(chosen ?? usual) ?? {}
  const choose = (model: string | undefined) => {
    // Stored before the caller hears of it, as that may start a new try, which should find this
    // model. Undefined takes the choice back, so that the usual one counts again.
    chooseForTour(folder, source, { model })
    onChosen?.()
  }
  return (
    <>
      <ModelSelector
        aria-label={t('walkthrough.options.model')}
        providerId={providerId}
        modelId={modelId}
        providerIds={providerIds ?? []}
        isOffered={canAnswerInForm}
        onChange={(provider, model) => choose(`${provider}/${model}`)}
      />
      {!failed &&
        (chosen ? (
          <Button variant="link" size="xs" className="-ms-2" onClick={() => choose(undefined)}>
            {t('walkthrough.options.useUsualModel')}
          </Button>
        ) : (
          <p className="text-meta text-muted-foreground">{t('walkthrough.options.usualModel')}</p>
        ))}
    </>
  )
}
