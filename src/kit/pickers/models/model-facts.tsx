/*
 * Turns what is known of a model into short texts: the size of its context for the row, and a
 * table of capabilities, modalities and prices for the tooltip. A caller first gets the metadata
 * of a list entry, then asks whether there is anything to tell, and only then draws the table.
 * Facts without a value drop out one by one.
 */
import { Fragment, type ReactNode } from 'react'
import { getModelMetadata } from '../../../config/config-reads'
import { type ModelMetadata, toModelMetadata } from '../../../config/models/model-metadata'
import { formatList } from '../../../i18n/format-list'
import { formatNumber } from '../../../i18n/format-number'
import { useI18n } from '../../../i18n/i18n-provider'
import type { ModelListEntry } from './model-sections'

/**
 * Metadata found by provider and model id goes first; otherwise it is made from the provider's own
 * record, so callers get an object in either case.
 */
export function metadataOf({ providerId, model }: ModelListEntry): ModelMetadata {
  return getModelMetadata(providerId, model.id) ?? toModelMetadata(providerId, model)
}

/**
 * Both limits on digits apply and the coarser one wins: in English 131072 becomes "131K" and not
 * "131.1K", and 1048576 becomes "1M" and not "1.05M".
 */
const compact = { notation: 'compact', maximumFractionDigits: 1, maximumSignificantDigits: 3, roundingPriority: 'lessPrecision' } as const
/**
 * Up to three decimals, and none that are not needed: 3 becomes "$3" and 0.075 becomes "$0.075".
 */
const dollars = { style: 'currency', currency: 'USD', minimumFractionDigits: 0, maximumFractionDigits: 3 } as const

const knownModalities = ['text', 'image', 'audio', 'video', 'pdf'] as const

/**
 * Narrows the type so that the name can be part of a translation key. Each name in the list above
 * needs such a text.
 */
function isKnownModality(modality: string): modality is (typeof knownModalities)[number] {
  return (knownModalities as readonly string[]).includes(modality)
}

/** "200K"; empty where it is not known. */
export function formatContextSize({ limit }: ModelMetadata): string {
  // A limit of 0 counts as not known too.
  return limit?.context ? formatNumber(limit.context, compact) : ''
}

export function ModelFacts({ metadata: { tool_call, reasoning, modalities, cost } }: { metadata: ModelMetadata }) {
  const { t } = useI18n()
  const capabilities = [
    tool_call && t('chat.modelControls.capability.toolCalling'),
    reasoning && t('chat.modelControls.capability.reasoning'),
  ]
  // A modality without a translation is shown under its raw name instead of being dropped.
  const nameOf = (modality: string) => (isKnownModality(modality) ? t(`chat.modelControls.modality.${modality}`) : modality)
  // With a cost of which one side is absent, that side reads as $0. Without any cost the price is
  // empty and its line is left out.
  const price =
    cost && t('chat.modelControls.cost', { input: formatNumber(cost.input ?? 0, dollars), output: formatNumber(cost.output ?? 0, dollars) })
  return (
    <FactTable
      facts={[
        [t('chat.modelControls.capabilities'), formatList(capabilities.filter((name) => typeof name === 'string'))],
        [t('chat.modelControls.input'), formatList((modalities?.input ?? []).map(nameOf))],
        [t('chat.modelControls.output'), formatList((modalities?.output ?? []).map(nameOf))],
        [t('chat.modelControls.costPerMillion'), price],
      ]}
    />
  )
}

/**
 * Has to name the same facts as the table in ModelFacts: one that is missing here would never
 * bring up the tooltip by itself, and one too many would bring up an empty one.
 */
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
