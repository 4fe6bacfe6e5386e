/*
 * Shows the models of one provider as rows, each with its token limits, capability icons and a
 * button that hides the model or shows it again. The list is filtered in ProviderModels by the
 * typed query, and a row gets just the provider id and its model. Metadata and the hidden state
 * are read in the row from the shared stores, so a press on the eye button writes to the UI store
 * and comes back through the row's own subscription. Nothing is passed back up to the list.
 */
import { useState } from 'react'
import { useConfigStore } from '../../../config/config-store'
import { type ModelMetadata, modelMetadataKey } from '../../../config/models/model-metadata'
import type { ModelRecord, ProviderRecord } from '../../../config/models/provider-records'
import { useI18n } from '../../../i18n/i18n-provider'
import { formatTokenCount } from '../../../i18n/token-count'
import { useUIStore } from '../../../shell/ui-store'
import { mergeClassNames } from '../../../ui/class-names'
import { fuzzyFilter } from '../../../ui/fuzzy'
import { IconButton } from '../../../ui/icon-button'
import { Icon } from '../../../ui/icons/icon'
import { SearchInput } from '../../../ui/search-input'
import { SettingsCard } from '../../../kit/settings/settings-card'

/** From so many on, looking through them takes longer than typing. */
const manyModels = 12

/** The models of a provider, and which of them are offered where a model is chosen. */
export function ProviderModels({ provider }: { provider: ProviderRecord }) {
  const { t } = useI18n()
  const [query, setQuery] = useState('')
  const { models } = provider
  // Name and id are both matched, so a model can be found by either. The search field appears from
  // 13 models on; with 12 or fewer the query stays as it began, empty.
  const shown = fuzzyFilter(models, query, ({ id, name }) => [name, id])
  return (
    <SettingsCard title={t('settings.providers.page.models.title')} description={t('settings.providers.page.models.description')}>
      {models.length > manyModels && (
        <div className="px-3.5 py-2.5">
          <SearchInput value={query} label={t('settings.providers.page.models.search')} onValueChange={setQuery} />
        </div>
      )}
      {shown.map((model) => (
        <ProviderModelRow key={model.id} providerId={provider.id} model={model} />
      ))}
      {shown.length === 0 && (
        <p role="status" className="px-3.5 py-2.5 text-ui text-muted-foreground">
          {t('settings.providers.page.models.noMatches')}
        </p>
      )}
    </SettingsCard>
  )
}

function ProviderModelRow({ providerId, model: { id, name } }: { providerId: string; model: ModelRecord }) {
  const { t } = useI18n()
  // The key is made of provider and model id together, since two providers may offer a model under
  // the same id. Without an entry the row leaves out its notes.
  const metadata = useConfigStore((state) => state.modelsMetadata.get(modelMetadataKey(providerId, id)))
  // The selector returns a boolean, so hiding one model does not render the rows of the others
  // again. Both ids must match: the same model id under another provider stays as it is.
  const isHidden = useUIStore((state) => state.hiddenModels.some((model) => model.providerID === providerId && model.modelID === id))
  // An empty name falls back to the id too, which a check for undefined alone would miss.
  const label = name || id
  return (
    // A provider may have hundreds of models: those out of sight cost nothing.
    <div className="flex min-h-11 items-center gap-3 px-3.5 py-1.5 [contain-intrinsic-block-size:auto_2.75rem] [content-visibility:auto]">
      <span className={mergeClassNames('flex min-w-0 grow flex-wrap items-center gap-x-3', isHidden && 'text-muted-foreground')}>
        <bdi className="min-w-0 grow truncate text-ui font-medium">{label}</bdi>
        {metadata && <ModelNotes metadata={metadata} />}
      </span>
      <IconButton
        icon={isHidden ? 'eye-off' : 'eye'}
        label={t(isHidden ? 'settings.providers.page.models.actions.showModel' : 'settings.providers.page.models.actions.hideModel', {
          model: label,
        })}
        title={t(
          isHidden
            ? 'settings.providers.page.models.actions.showModelInSelectors'
            : 'settings.providers.page.models.actions.hideModelFromSelectors',
        )}
        hasTooltip={false}
        className="mv-touch-target"
        onClick={() => useUIStore.getState().toggleHiddenModel(providerId, id)}
      />
    </div>
  )
}

/**
 * `field` is the metadata property to test, `key` the last part of the translation key. `as const`
 * keeps both as literal types, so a misspelt field fails to compile. The icons appear in this
 * order.
 */
const capabilities = [
  { field: 'tool_call', icon: 'tools', key: 'toolCalling' },
  { field: 'reasoning', icon: 'brain-ai-3', key: 'reasoning' },
  { field: 'attachment', icon: 'file-image', key: 'imageInput' },
] as const

function ModelNotes({ metadata }: { metadata: ModelMetadata }) {
  const { t } = useI18n()
  const { context, output } = metadata.limit ?? {}
  // An absent limit, or one of 0, leaves a falsy entry that is filtered out before joining. With
  // an output limit alone, the text is that one part without a separator.
  const limits = [
    context && t('settings.providers.page.models.tokenBadge.context', { count: formatTokenCount(context) }),
    output && t('settings.providers.page.models.tokenBadge.output', { count: formatTokenCount(output) }),
  ]
  return (
    <span className="flex items-center gap-2 text-meta text-muted-foreground tabular-nums">
      {limits.filter(Boolean).join(' · ')}
      {capabilities
        .filter(({ field }) => metadata[field])
        .map(({ icon, key }) => {
          // The icon has no text beside it, so this label serves both screen readers and the
          // pointer's tooltip.
          const label = t(`settings.providers.page.models.capability.${key}`)
          return (
            <span key={key} role="img" aria-label={label} title={label} className="flex">
              <Icon name={icon} className="size-3.5" />
            </span>
          )
        })}
    </span>
  )
}
