/*
 * Edits a model reference, kept as one string, with a model picker, a button to clear it and a
 * picker for the thinking variant. The string is split into provider, model and variant on each
 * render. The provider and model are then looked up among the directory's providers in the config
 * store to learn which variants there are. Each control puts a complete string together again and
 * hands it to `onChange`.
 */
import { ModelSelector } from '../../../chat/pickers/model-selector'
import { VariantChipSelector } from '../../../chat/pickers/variant-chip-selector'
import { selectProvidersForDirectory } from '../../../config/config-reads'
import { useConfigStore } from '../../../config/config-store'
import { formatModelReference } from '../../../config/models/model-references'
import { findProviderModel, modelThinkingVariants } from '../../../config/models/provider-records'
import { useI18n } from '../../../i18n/i18n-provider'
import { parseModelReference } from '../../../runtime/opencode/model-reference'
import { IconButton } from '../../../ui/icon-button'
import { SettingsCardRow } from '../../preferences/preference-section'

type ModelRowsProps = {
  /** "provider/model#variant"; empty: that of the session. */
  model: string
  /**
   * Gets the whole reference, or an empty string to go back to the session's model.
   */
  onChange(model: string): void
  directory: string | null
  settingsItem: string
}

/** A model that takes the place of the session's, and how much it thinks. */
export function ModelRows({ model, onChange, directory, settingsItem }: ModelRowsProps) {
  const { t } = useI18n()
  const reference = parseModelReference(model)
  // Without a reference all three parts are empty strings, so the pickers and the lookup below
  // need no case of their own.
  const { providerID = '', modelID = '', variant = '' } = reference ?? {}
  const providers = useConfigStore((state) => selectProvidersForDirectory(state, directory))
  const variants = modelThinkingVariants(findProviderModel(providers, providerID, modelID))
  // The clear button shows only if there is a reference to clear. Picking a model leaves the
  // variant out, so one chosen for the former model isn't carried over; picking a variant keeps
  // provider and model. A variant that is set keeps its row even if the lookup finds none.
  return (
    <>
      <SettingsCardRow label={t('settings.item.model')} description={t('settings.item.model.hint')} settingsItem={settingsItem}>
        {reference && <IconButton icon="close" label={t('settings.item.model.none')} onClick={() => onChange('')} />}
        <ModelSelector
          aria-label={t('settings.item.model')}
          providerId={providerID}
          modelId={modelID}
          directory={directory}
          onChange={(provider, id) => onChange(formatModelReference({ providerID: provider, modelID: id }) ?? '')}
        />
      </SettingsCardRow>
      {(variants.length > 0 || variant) && (
        <SettingsCardRow label={t('settings.item.thinking')}>
          <VariantChipSelector
            aria-label={t('settings.item.thinking')}
            value={variant}
            options={variants}
            onChange={(next) => onChange(formatModelReference({ providerID, modelID, variant: next }) ?? '')}
          />
        </SettingsCardRow>
      )}
    </>
  )
}
