import { type KeyboardEvent, type ReactNode, useEffect, useState } from 'react'
import { selectProvidersForDirectory } from '../../config/config-reads'
import { useConfigStore } from '../../config/config-store'
import { loadAgents } from '../../config/load-agents'
import { loadProviders } from '../../config/models/load-providers'
import { findProviderModel, modelThinkingVariants, type ProviderRecord } from '../../config/models/provider-records'
import { refreshGitState } from '../../git/read-branch'
import { useGitStore } from '../../git/git-store'
import { useI18n } from '../../i18n/i18n-provider'
import { normalizePath } from '../../lib/paths'
import type { AgentRecord } from '../../runtime/opencode/records'
import { isVSCodeWebView } from '../../runtime/platform'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { Button } from '../../ui/button'
import { Dialog, DialogContent, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { isImeComposing } from '../../ui/ime-composing'
import { Textarea } from '../../ui/textarea'
import { ToggleSwitch } from '../../ui/toggle-switch'
import { AgentSelector } from '../pickers/agent-selector'
import { ModelSelector } from '../pickers/model-selector'
import { VariantChipSelector } from '../pickers/variant-chip-selector'
import type { ForkSessionChoices } from './session-from-answer'

type ForkSessionDialogProps = {
  open: boolean
  onOpenChange(open: boolean): void
  /** Of the source session: its models and agents are offered. */
  projectDirectory: string | null
  sourceSessionId?: string
  /** Where a worktree would come from, unless the source session works in one. */
  worktreeProjectDirectory?: string
  /** The caller is making the session. */
  submitting?: boolean
  /** The dialog stays open: the caller closes it. */
  onConfirm(choices: ForkSessionChoices): void
}

/** Asks how a new session shall go on from an answer. */
export function ForkSessionDialog(props: ForkSessionDialogProps) {
  const { t } = useI18n()
  const { open, onOpenChange, submitting } = props
  return (
    <Dialog open={open} onOpenChange={(next) => !submitting && onOpenChange(next)}>
      <DialogContent className="max-w-md">
        <DialogHeader>
          <DialogTitle>{t('chat.messageBody.actions.startNewSession')}</DialogTitle>
        </DialogHeader>
        <ForkForm {...props} />
      </DialogContent>
    </Dialog>
  )
}

const canLeadSession = ({ mode, hidden }: AgentRecord) => mode !== 'subagent' && !hidden

function ForkForm(props: ForkSessionDialogProps) {
  const { projectDirectory: directory, sourceSessionId, worktreeProjectDirectory, submitting, onOpenChange, onConfirm } = props
  const { t } = useI18n()
  const [wished, setWished] = useState((): ForkSessionChoices => {
    const config = useConfigStore.getState()
    const { currentProviderId: providerID, currentModelId: modelID, currentVariant: variant = '', currentAgentName: agent = '' } = config
    const instructions = t('chat.messageBody.forkDialog.instructions.default')
    return { providerID, modelID, variant, agent, instructions, createWorktree: false }
  })
  const change = (fields: Partial<ForkSessionChoices>) => setWished((held) => ({ ...held, ...fields }))
  const providers = useConfigStore((state) => selectProvidersForDirectory(state, directory))
  const ownProject = useSessionUiStore((state) => state.worktreeMetadata.get(sourceSessionId ?? '')?.projectDirectory)
  const repository = normalizePath(ownProject ?? worktreeProjectDirectory ?? directory)
  const offersWorktree = useGitStore((state) => state.directories.get(repository)?.isGitRepo === true) && !isVSCodeWebView()

  useEffect(() => {
    const request = { directory, source: 'forkSessionDialog' }
    void Promise.allSettled([loadProviders(request), loadAgents(request), refreshGitState(repository)])
  }, [directory, repository])

  const model = keepModelValid(wished, providers)
  const variants = modelThinkingVariants(findProviderModel(providers, model.providerID, model.modelID))
  const variant = variants.includes(wished.variant) ? wished.variant : ''
  const choices = { ...wished, ...model, variant, createWorktree: offersWorktree && wished.createWorktree }
  const isBlank = !choices.instructions.trim()
  const canConfirm = Boolean(model.providerID && model.modelID) && !isBlank && !submitting

  function confirmByKey(event: KeyboardEvent): void {
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey) || isImeComposing(event)) return
    event.preventDefault()
    event.stopPropagation()
    if (canConfirm) onConfirm(choices)
  }

  const labels = {
    model: t('chat.modelControls.model'),
    variant: t('chat.messageBody.forkDialog.thinkingLevel'),
    agent: t('chat.messageBody.forkDialog.agent'),
  }
  return (
    <fieldset disabled={submitting} className="flex min-w-0 flex-col gap-3" onKeyDownCapture={confirmByKey}>
      <Row label={labels.model}>
        <ModelSelector
          aria-label={labels.model}
          providerId={model.providerID}
          modelId={model.modelID}
          directory={directory ?? undefined}
          onChange={(providerID, modelID) => change({ providerID, modelID, variant: '' })}
        />
      </Row>
      <Row label={labels.variant}>
        <VariantChipSelector
          aria-label={labels.variant}
          value={variant}
          options={variants}
          disabled={variants.length === 0}
          onChange={(chosen) => change({ variant: chosen })}
        />
      </Row>
      <Row label={labels.agent}>
        <AgentSelector
          aria-label={labels.agent}
          agentName={wished.agent}
          filter={canLeadSession}
          directory={directory ?? undefined}
          onChange={(agent) => change({ agent })}
        />
      </Row>
      <label className="flex flex-col gap-1.5">
        <span className="text-muted-foreground">{t('chat.messageBody.forkDialog.instructions.label')}</span>
        <Textarea
          dir="auto"
          rows={4}
          value={wished.instructions}
          placeholder={t('chat.messageBody.forkDialog.instructions.placeholder')}
          aria-invalid={isBlank || undefined}
          onChange={(event) => change({ instructions: event.target.value })}
        />
      </label>
      {offersWorktree && (
        <label className="flex w-fit items-center gap-2">
          <ToggleSwitch checked={wished.createWorktree} disabled={submitting} onCheckedChange={(on) => change({ createWorktree: on })} />
          {t('chat.messageBody.forkDialog.createWorktree')}
        </label>
      )}
      <DialogFooter>
        <Button variant="ghost" onClick={() => onOpenChange(false)}>{t('chat.messageBody.forkDialog.cancel')}</Button>
        <Button disabled={!canConfirm} onClick={() => onConfirm(choices)}>
          {t(submitting ? 'chat.messageBody.forkDialog.sending' : 'chat.messageBody.forkDialog.send')}
        </Button>
      </DialogFooter>
    </fieldset>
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

/** A model that the folder doesn't offer gives way to the first one that it does. */
function keepModelValid({ providerID, modelID }: ForkSessionChoices, providers: readonly ProviderRecord[]) {
  const provider = providers.find(({ id }) => id === providerID) ?? providers[0]
  if (!provider) return { providerID, modelID }
  return { providerID: provider.id, modelID: findProviderModel(providers, provider.id, modelID) ? modelID : (provider.models[0]?.id ?? '') }
}
