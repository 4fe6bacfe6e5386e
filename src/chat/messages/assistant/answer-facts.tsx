/*
 * Draws the row of facts beside an answer's actions: model, thinking variant, agent, duration and
 * time. Each text is worked out first and is empty when there is nothing to tell, which drops its
 * element from the row. The same texts, joined into one string, go to the hook that fits the row,
 * together with the row's element.
 */
import { useRef } from 'react'
import { formatAgentLabel, formatVariantLabel } from '../../../config/agent-labels'
import { useConfigStore } from '../../../config/config-store'
import { formatModelLabel } from '../../../config/models/model-labels'
import { findProviderModel, modelThinkingVariants } from '../../../config/models/provider-records'
import { formatElapsed } from '../../../i18n/durations'
import { useI18n } from '../../../i18n/i18n-provider'
import type { AssistantMessage } from '../../../runtime/opencode/records'
import { Icon } from '../../../ui/icons/icon'
import { ProviderLogo } from '../../../ui/icons/provider-logo'
import { useAgentColor } from '../../../kit/pickers/agents/use-agent-color'
import { useFactsRowFit } from './use-facts-row-fit'

type AnswerFactsProps = { info: AssistantMessage; time: string; turnVariant?: string; turnStart?: number }

/** Who answered, how long it took and when. */
export function AnswerFacts({ info, time, turnVariant, turnStart = info.time.created }: AnswerFactsProps) {
  const { t } = useI18n()
  const rowRef = useRef<HTMLDivElement>(null)
  const model = useConfigStore(({ providers }) => findProviderModel(providers, info.providerID, info.modelID))
  const { color } = useAgentColor()(info.agent)
  const modelName = formatModelLabel(model, info.modelID)
  // With `||` an empty variant on the answer also gives way to the one of the turn.
  const chosenVariant = info.variant || turnVariant
  // A chosen variant is left out when the model has no thinking variants to choose from.
  const variant = chosenVariant && modelThinkingVariants(model).length > 0 ? formatVariantLabel(chosenVariant) : ''
  const agent = info.agent?.trim() && formatAgentLabel([], info.agent.trim())
  // Measured from `turnStart` if the caller gives one, else from the answer's own creation. With a
  // start at 60_000 and an end at 64_500 it is 4_500 and gets shown. An answer that isn't
  // completed counts from 0, which makes this negative, so the limit of 1_000 below hides it too.
  const took = (info.time.completed ?? 0) - turnStart
  const duration = took >= 1_000 ? formatElapsed(took) : ''
  // One string stands for all the texts, so a change in any of them reaches the hook as a changed
  // value.
  useFactsRowFit(rowRef, [modelName, variant, agent, duration, time].join())

  return (
    <div
      ref={rowRef}
      className="flex min-w-0 flex-1 items-center justify-end gap-3 text-meta whitespace-nowrap text-faint-foreground tabular-nums"
    >
      {modelName && (
        <span className="flex min-w-0 items-center gap-1.5">
          <ProviderLogo providerId={info.providerID} alt="" className="size-3 opacity-55" />
          <bdi data-fact-model="" className="truncate">
            {modelName}
          </bdi>
        </span>
      )}
      {variant && (
        <span data-fact-priority="2" className="flex items-center gap-1">
          <Icon name="brain-ai-3" className="size-3" />
          {variant}
        </span>
      )}
      {agent && (
        <span data-fact-priority="3" className="flex items-center gap-1.5">
          <span className="size-1.5 rounded-full" style={{ background: color }} />
          <bdi>{agent}</bdi>
        </span>
      )}
      {duration && (
        <bdi data-fact-priority="4" title={t('chat.message.duration', { duration })}>
          {duration}
        </bdi>
      )}
      {time && <bdi data-fact-priority="1">{time}</bdi>}
    </div>
  )
}
