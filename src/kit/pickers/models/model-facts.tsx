import { Fragment, type ReactNode } from 'react'
import { getModelMetadata } from '../../../config/config-reads'
import { type ModelMetadata, toModelMetadata } from '../../../config/models/model-metadata'
import { useI18n } from '../../../i18n/i18n-provider'
import type { ModelListEntry } from './model-sections'

export function metadataOf({ providerId, model }: ModelListEntry): ModelMetadata {
  return getModelMetadata(providerId, model.id) ?? toModelMetadata(providerId, model)
}

const compact = new Intl.NumberFormat('en', {
  notation: 'compact',
  maximumFractionDigits: 1,
  maximumSignificantDigits: 3,
  roundingPriority: 'lessPrecision',
})
const dollars = new Intl.NumberFormat('en', { style: 'currency', currency: 'USD', minimumFractionDigits: 0, maximumFractionDigits: 3 })

/** "200K"; empty where it is not known. */
export function formatContextSize({ limit }: ModelMetadata): string {
  return limit?.context ? compact.format(limit.context) : ''
}

export function ModelFacts({ metadata: { tool_call, reasoning, modalities, cost } }: { metadata: ModelMetadata }) {
  const { t } = useI18n()
  const capabilities = [
    tool_call && t('chat.modelControls.capability.toolCalling'),
    reasoning && t('chat.modelControls.capability.reasoning'),
  ]
  const price = cost && t('chat.modelControls.cost', { input: dollars.format(cost.input ?? 0), output: dollars.format(cost.output ?? 0) })
  return (
    <FactTable
      facts={[
        [t('chat.modelControls.capabilities'), capabilities.filter(Boolean).join(', ')],
        [t('chat.modelControls.input'), modalities?.input?.join(', ')],
        [t('chat.modelControls.output'), modalities?.output?.join(', ')],
        [t('chat.modelControls.costPerMillion'), price],
      ]}
    />
  )
}

export function hasModelFacts({ tool_call, reasoning, modalities, cost }: ModelMetadata): boolean {
  return Boolean(tool_call || reasoning || modalities?.input?.length || modalities?.output?.length || cost)
}

/** Leaves out the facts without a value. */
export function FactTable({ facts }: { facts: [label: string, value: ReactNode][] }) {
  return (
    <dl className="grid grid-cols-[auto_1fr] gap-x-4 gap-y-1">
      {facts.map(
        ([label, value]) =>
          value && (
            <Fragment key={label}>
              <dt className="text-muted-foreground">{label}</dt>
              <dd className="flex min-w-0 items-center justify-end gap-1 text-end wrap-anywhere">{value}</dd>
            </Fragment>
          ),
      )}
    </dl>
  )
}
