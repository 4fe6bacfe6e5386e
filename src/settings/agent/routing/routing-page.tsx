/*
 * Draws the settings for automatic model choice, from the server's configuration with the unsaved
 * changes laid over it. Controls don't write to the store themselves: they hand `changeRouting` a
 * function from old to new configuration, which shows at once and is saved after a pause. Leaving
 * a field or the page saves without waiting for that pause. A load problem hides the notice about
 * unsaved changes, and the cards appear once a configuration is known.
 */
import { useEffect, useId } from 'react'
import { ModelSelector } from '../../../kit/pickers/models/model-selector'
import { useConfigStore } from '../../../config/config-store'
import { useRoutingStore } from '../../../config/models/routing-store'
import { isAutoModel } from '../../../contract/auto-model'
import type { RoutingConfig } from '../../../contract/routing'
import { useI18n } from '../../../i18n/i18n-provider'
import type { TranslationKey } from '../../../i18n/translate'
import { parseModelReference } from '../../../runtime/opencode/model-reference'
import { ToggleSwitch } from '../../../ui/toggle-switch'
import { SettingsPageFrame } from '../../../kit/settings/page-frame'
import { PageProblem } from '../../../kit/settings/page-problem'
import { SettingsCard, SettingsCardRow } from '../../../kit/settings/settings-card'
import { ThinkingVariantSelect } from '../../../kit/settings/thinking-variant-select'
import { CategoriesCard } from './categories-card'
import { ClassifierCard } from './classifier-card'
import { changeRouting, saveRoutingChanges, useEditedRouting, useRoutingEdits } from './routing-edits'

export function RoutingPage() {
  const { t } = useI18n()
  const config = useEditedRouting()
  const loadError = useRoutingStore((state) => state.loadError)
  const hasFailed = useRoutingEdits((state) => state.hasFailed)
  // Opening the page fetches the configuration again, even if the store already holds one. The
  // cleanup saves what still waits for the typing pause; without it, a name typed just before
  // leaving would wait for the timer.
  useEffect(() => {
    void useRoutingStore.getState().load()
    return () => void saveRoutingChanges()
  }, [])
  return (
    <SettingsPageFrame
      title={t('settings.page.routing.title')}
      description={t('settings.page.routing.description')}
      showSaveStatus
      onBlurCapture={() => void saveRoutingChanges()}
    >
      {loadError && (
        <PageProblem text={t('settings.routing.loadError', { error: loadError })} onRetry={() => void useRoutingStore.getState().load()} />
      )}
      {hasFailed && !loadError && <PageProblem text={t('settings.routing.unsaved')} onRetry={() => void saveRoutingChanges()} />}
      {config && (
        <div>
          <ClassifierCard />
          <AutomaticModelCard config={config} />
          <CategoriesCard categories={config.categories} />
        </div>
      )}
    </SettingsPageFrame>
  )
}

function AutomaticModelCard({ config }: { config: RoutingConfig }) {
  const { t } = useI18n()
  const labelId = useId()
  // Comes from the store and not from `config`, so it doesn't take the unsaved changes into
  // account.
  const isReady = useRoutingStore((state) => state.autoReady)
  const { enabled, fallback } = config
  const fallbackLabel = t('settings.routing.auto.fallbackModel')
  const thinkingLabel = t('settings.routing.auto.fallbackThinking')
  return (
    <SettingsCard title={t('settings.routing.auto.title')}>
      <SettingsCardRow
        label={t('settings.routing.auto.enable')}
        description={<span role="status">{t(findStatus(config, isReady))}</span>}
        labelId={labelId}
        settingsItem="routing.enabled"
      >
        <ToggleSwitch aria-labelledby={labelId} checked={enabled} onCheckedChange={switchRouting} />
      </SettingsCardRow>
      <SettingsCardRow
        label={fallbackLabel}
        description={t('settings.routing.auto.fallbackModelInfo')}
        settingsItem="routing.fallback-model"
      >
        <ModelSelector
          aria-label={fallbackLabel}
          providerId={fallback?.model.providerID ?? ''}
          modelId={fallback?.model.modelID ?? ''}
          onChange={(providerID, modelID) => {
            // The variant goes back to null because it was picked for the model before, and the
            // new one may not have it.
            changeRouting((before) => ({ ...before, fallback: { model: { providerID, modelID }, variant: null } }))
          }}
        />
      </SettingsCardRow>
      <SettingsCardRow label={thinkingLabel} settingsItem="routing.fallback-thinking" isMuted={!fallback}>
        <ThinkingVariantSelect
          aria-label={thinkingLabel}
          model={fallback?.model ?? null}
          value={fallback?.variant ?? null}
          onChange={(variant) => {
            // The fallback is looked up in `before`, not in what was drawn, since the change is
            // made again on the newest configuration when saving. If there is no fallback by then,
            // it stays null instead of becoming a variant without a model.
            changeRouting((before) => ({ ...before, fallback: before.fallback && { ...before.fallback, variant } }))
          }}
        />
      </SettingsCardRow>
    </SettingsCard>
  )
}

/** Says what is missing, one thing after the other. */
function findStatus({ enabled, fallback, categories }: RoutingConfig, isReady: boolean): TranslationKey {
  // The order matters, as the first thing missing is the one reported. With the switch on, a
  // fallback set and three categories of which one is enabled, the count is 1, so it says that
  // there are too few. `isReady` only counts once the rest is in place.
  if (!enabled) return 'settings.routing.status.disabled'
  if (!fallback) return 'settings.routing.status.noFallback'
  if (categories.filter((category) => category.enabled).length < 2) return 'settings.routing.status.tooFewCategories'
  return isReady ? 'settings.routing.status.ready' : 'settings.routing.status.notReady'
}

/** Whoever has a default model wants it as the fallback, too. */
function switchRouting(enabled: boolean): void {
  // Read at the moment of switching, so the page needn't draw again when the default model
  // changes.
  const { settingsDefaultModel, settingsDefaultVariant } = useConfigStore.getState()
  // Switching off gives no reference, so `usual` is null and a fallback that was chosen before is
  // kept.
  const reference = enabled && settingsDefaultModel ? parseModelReference(settingsDefaultModel) : null
  // Without a reference both ids are empty, and the check of `modelID` below then yields null. A
  // default that is itself the automatic model is left out too, as it can't serve as its own
  // fallback.
  const { providerID = '', modelID = '' } = reference ?? {}
  const usual =
    modelID && !isAutoModel(providerID, modelID) ? { model: { providerID, modelID }, variant: settingsDefaultVariant || null } : null
  // `??` stands inside the change so that a fallback which another window has saved meanwhile wins
  // over the default model.
  changeRouting((before) => ({ ...before, enabled, fallback: before.fallback ?? usual }))
}
