import { type ReactNode, useEffect } from 'react'
import { readSessionBeginning } from '../../config/choices/apply-defaults'
import { selectKnownAgents, selectProvidersForDirectory } from '../../config/config-reads'
import { useConfigStore } from '../../config/config-store'
import { loadAgents } from '../../config/loading/load-agents'
import { loadProviders } from '../../config/models/load-providers'
import { findProviderModel, modelThinkingVariants, type ProviderRecord } from '../../config/models/provider-records'
import { useI18n } from '../../i18n/i18n-provider'
import type { AgentRecord } from '../../runtime/opencode/records'
import { mayChangeFiles } from './agents/agent-permissions'
import { AgentSelector } from './agents/agent-selector'
import { ModelSelector } from './models/model-selector'
import { readChatChoice } from './use-session-selection'
import { VariantChipSelector } from './variant-chip-selector'

/** Who works in a session that is still to be made. Empty texts: none. */
export type SessionChoice = { providerID: string; modelID: string; variant: string; agent: string }

/** A form begins with what stands in the composer of the chat that it is about; null: in that of the main column. */
export function readFirstWish(sessionId: string | null): SessionChoice {
  const { providerID = '', modelID = '', variant = '', agent = '' } = readChatChoice(sessionId) ?? {}
  return { providerID, modelID, variant, agent }
}

/** For work that changes files. An agent that only plans gives way to one that can do it, if possible to that of new sessions. */
export function readWorkWish(sessionId: string | null, directory: string | null): SessionChoice {
  const wish = readFirstWish(sessionId)
  const agents = selectKnownAgents(useConfigStore.getState(), directory)
  const chosen = agents.find(({ name }) => name === wish.agent)
  if (!chosen || mayChangeFiles(chosen)) return wish
  const workers = agents.filter((agent) => canLeadSession(agent) && mayChangeFiles(agent))
  const named = (wanted: string | undefined) => workers.find(({ name }) => name === wanted)
  const worker = named(readSessionBeginning(directory ?? undefined).agentName) ?? named('build') ?? workers[0]
  return worker ? { ...wish, agent: worker.name } : wish
}

/** The wish, and what the folder offers with it. Its catalogues may come later, so the wish itself stays as it was. */
export function useOfferedChoice(
  wish: SessionChoice,
  directory: string | null,
  source: string,
): { choice: SessionChoice; variants: readonly string[] } {
  const providers = useConfigStore((state) => selectProvidersForDirectory(state, directory))
  useEffect(() => {
    void Promise.allSettled([loadProviders({ directory, source }), loadAgents({ directory, source })])
  }, [directory, source])
  const model = chooseModel(wish, providers)
  const variants = modelThinkingVariants(findProviderModel(providers, model.providerID, model.modelID))
  return { choice: { agent: wish.agent, ...model, variant: variants.includes(wish.variant) ? wish.variant : '' }, variants }
}

type SessionChoiceRowsProps = {
  choice: SessionChoice
  variants: readonly string[]
  directory: string | null
  onChange(change: Partial<SessionChoice>): void
}

const canLeadSession = ({ mode, hidden }: AgentRecord) => mode !== 'subagent' && !hidden

/** The rows of a form in which it is made. */
export function SessionChoiceRows({ choice, variants, directory, onChange }: SessionChoiceRowsProps) {
  const { t } = useI18n()
  const labels = {
    model: t('chat.modelControls.model'),
    variant: t('chat.messageBody.forkDialog.thinkingLevel'),
    agent: t('chat.messageBody.forkDialog.agent'),
  }
  return (
    <>
      <Row label={labels.model}>
        <ModelSelector
          aria-label={labels.model}
          providerId={choice.providerID}
          modelId={choice.modelID}
          directory={directory ?? undefined}
          onChange={(providerID, modelID) => onChange({ providerID, modelID, variant: '' })}
        />
      </Row>
      <Row label={labels.variant}>
        <VariantChipSelector
          aria-label={labels.variant}
          value={choice.variant}
          options={variants}
          disabled={variants.length === 0}
          onChange={(variant) => onChange({ variant })}
        />
      </Row>
      <Row label={labels.agent}>
        <AgentSelector
          aria-label={labels.agent}
          agentName={choice.agent}
          filter={canLeadSession}
          directory={directory ?? undefined}
          onChange={(agent) => onChange({ agent })}
        />
      </Row>
    </>
  )
}

function Row({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="flex min-h-8 items-center justify-between gap-4">
      <span className="shrink-0 text-muted-foreground">{label}</span>
      {children}
    </div>
  )
}

/** A model that isn't offered at the moment, or stands for a choice by the server, stays until somebody chooses another. */
function chooseModel({ providerID, modelID }: SessionChoice, [provider]: readonly ProviderRecord[]) {
  return providerID && modelID ? { providerID, modelID } : { providerID: provider?.id ?? '', modelID: provider?.models[0]?.id ?? '' }
}
