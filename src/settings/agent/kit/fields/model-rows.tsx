/*
 * Edits one model reference, kept as a single string, through two settings rows. The string is
 * parsed on each render, and both rows send a whole new string to the same `onChange`, so nothing
 * is held here between renders. The second row depends on the first: the thinking variants come
 * from the chosen model and directory.
 */
import { VariantChipSelector } from '../../../../kit/pickers/variant-chip-selector'
import { formatModelReference } from '../../../../config/models/model-references'
import { useI18n } from '../../../../i18n/i18n-provider'
import { parseModelReference } from '../../../../runtime/opencode/model-reference'
import { ModelField } from '../../../../kit/settings/model-field'
import { SettingsCardRow } from '../../../../kit/settings/settings-card'
import { useThinkingVariants } from '../../../../kit/settings/thinking-variant-select'

type ModelRowsProps = {
  /** "provider/model#variant"; empty: that of the session. */
  model: string
  onChange(model: string): void
  directory: string | null
  settingsItem: string
}

/** A model that takes the place of the session's, and how much it thinks. */
export function ModelRows({ model, onChange, directory, settingsItem }: ModelRowsProps) {
  const { t } = useI18n()
  const reference = parseModelReference(model)
  // An empty variant stands for none, both when the reference names none and when there is no
  // reference.
  const variant = reference?.variant ?? ''
  const variants = useThinkingVariants(reference, directory)
  // A variant that is already set keeps the second row in place even if the model offers none.
  // Changing it spreads `reference` first, so that the provider and model stay and only the
  // variant is replaced.
  return (
    <>
      <SettingsCardRow label={t('settings.item.model')} description={t('settings.item.model.hint')} settingsItem={settingsItem}>
        <ModelField
          label={t('settings.item.model')}
          model={model}
          clearLabel={t('settings.item.model.none')}
          directory={directory}
          onChange={onChange}
        />
      </SettingsCardRow>
      {(variants.length > 0 || variant) && (
        <SettingsCardRow label={t('settings.item.thinking')}>
          <VariantChipSelector
            aria-label={t('settings.item.thinking')}
            value={variant}
            options={variants}
            onChange={(next) => onChange(formatModelReference({ ...reference, variant: next }) ?? '')}
          />
        </SettingsCardRow>
      )}
    </>
  )
}
