import { ModelSelector } from '../../chat/pickers/models/model-selector'
import { getModelMetadata } from '../../config/config-reads'
import { useCallableModelProviders } from '../../config/models/callable-providers'
import { useI18n } from '../../i18n/i18n-provider'
import { parseModelReference } from '../../runtime/opencode/model-reference'
import { flushPendingSettingsSave } from '../../runtime/settings/saving'
import { useStoredSetting } from '../../settings/preferences/use-stored-setting'
import { Button } from '../../ui/button'

/** Of most models nobody says that they can't. */
const canAnswerInForm = (providerId: string, modelId: string) => getModelMetadata(providerId, modelId)?.structured_output !== false

/** Which model writes tours. Without a choice it is the one for small tasks. */
export function TourModelField({ failed, onChosen }: { failed?: { providerID: string; modelID: string }; onChosen?: () => void }) {
  const { t } = useI18n()
  const [stored = '', store] = useStoredSetting('walkthroughModelOverride')
  const providerIds = useCallableModelProviders()
  const { providerID: providerId = '', modelID: modelId = '' } = failed ?? parseModelReference(stored) ?? {}
  const choose = (model: string) => {
    store(model)
    // The server chooses by what is saved.
    void flushPendingSettingsSave().then(onChosen)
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
      {!failed && (stored
        ? <Button variant="link" size="xs" className="-ms-2" onClick={() => choose('')}>{t('walkthrough.options.useSmallModel')}</Button>
        : <p className="text-meta text-muted-foreground">{t('walkthrough.options.smallModel')}</p>)}
    </>
  )
}
