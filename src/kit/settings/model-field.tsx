/*
 * Splits one model reference into the two ids that the selector takes, and joins a chosen pair
 * again. The caller owns the value; nothing is kept here.
 */
import { ModelSelector } from '../pickers/models/model-selector'
import { parseModelReference } from '../../runtime/opencode/model-reference'
import { IconButton } from '../../ui/icon-button'

type ModelFieldProps = {
  label: string
  /** "provider/model"; empty: none is chosen. */
  model: string
  onChange(model: string): void
  /** Of the button that chooses none; left out: there is none. */
  clearLabel?: string
  directory?: string | null
  providerIds?: readonly string[]
  isOffered?: (providerId: string, modelId: string) => boolean
  offersAuto?: boolean
}

export function ModelField({ label, model, onChange, clearLabel, ...offered }: ModelFieldProps) {
  // A reference that yields nothing when parsed gives two empty strings, so the selector gets
  // strings in every case.
  const { providerID = '', modelID = '' } = parseModelReference(model) ?? {}
  // Clearing reports an empty string, which also removes the clear button once the caller passes
  // it back.
  return (
    <>
      {clearLabel && model && <IconButton icon="close" label={clearLabel} onClick={() => onChange('')} />}
      <ModelSelector
        aria-label={label}
        providerId={providerID}
        modelId={modelID}
        onChange={(provider, id) => onChange(`${provider}/${id}`)}
        {...offered}
      />
    </>
  )
}
