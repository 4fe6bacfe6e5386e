import { VariantChipSelector } from '../pickers/variant-chip-selector'
import { selectProvidersForDirectory } from '../../config/config-reads'
import { useConfigStore } from '../../config/config-store'
import { findProviderModel, modelThinkingVariants } from '../../config/models/provider-records'

type ThinkingVariantSelectProps = {
  model: { providerID: string; modelID: string } | null
  /** Null: the model's default. */
  value: string | null
  onChange: (variant: string | null) => void
  'aria-label': string
}

/** How much a model thinks. One that knows no difference leaves nothing to choose. */
export function ThinkingVariantSelect({ model, value, onChange, ...labels }: ThinkingVariantSelectProps) {
  const variants = useThinkingVariants(model)
  return (
    <VariantChipSelector
      value={value && variants.includes(value) ? value : ''}
      options={variants}
      disabled={variants.length === 0}
      onChange={(variant) => onChange(variant || null)}
      {...labels}
    />
  )
}

export function useThinkingVariants(model: { providerID: string; modelID: string } | null, directory?: string | null): string[] {
  const providers = useConfigStore((state) => selectProvidersForDirectory(state, directory))
  return modelThinkingVariants(findProviderModel(providers, model?.providerID, model?.modelID))
}
