/*
 * Shows the page for whatever name is selected in the agents store: the draft, a stored agent, a
 * disabled one or an empty page. A stored agent is first read as it is written, by
 * `useDefinition`, and only then does `AgentForm` turn it into values that can be edited. Its
 * changes go through `useItemEdits` to `saveAgent`, which sends just what changed. A new agent
 * lives as a draft in the store until it is created, so it survives a look at another agent.
 */
import { useEffect, useMemo, useState } from 'react'
import { formatAgentLabel } from '../../../config/agent-labels'
import { isBuiltInAgent } from '../../../config/catalogues/agent-definitions'
import { selectAgentsForDirectory, selectDisabledAgentsForDirectory, useAgentsStore } from '../../../config/catalogues/agents-store'
import { explainFailure } from '../../../sessions/describe-failure'
import type { AgentConfigAnswer, AgentPermissionsAnswer } from '../../../contract/config'
import { useI18n } from '../../../i18n/i18n-provider'
import type { Translate } from '../../../i18n/translate'
import type { AgentRecord } from '../../../runtime/opencode/records'
import { isSameContent } from '../../../sync/same-content'
import { Button } from '../../../ui/button'
import { Input } from '../../../ui/input'
import { TryAgainButton } from '../../../ui/load-failure'
import { Placeholder } from '../../../ui/placeholder'
import { fieldWidth } from '../../../kit/settings/field-width'
import { SettingsPageFrame } from '../../../kit/settings/page-frame'
import { NoteRow } from '../../../kit/settings/note-row'
import { SettingsCard, SettingsCardRow } from '../../../kit/settings/settings-card'
import { DraftActions } from '../kit/editing/draft-actions'
import { draftName } from '../kit/editing/drafts'
import { showNewItemPlace, useNewItemPlace } from '../kit/editing/new-item-place'
import { SaveNotice } from '../kit/editing/save-notice'
import { useItemEdits } from '../kit/editing/use-item-edits'
import { tellWriteResult } from '../kit/editing/write-result'
import { EmptyPage } from '../kit/empty-page'
import { ScopeChoice } from '../kit/fields/scope-choice'
import { isNameTaken, toItemName } from '../kit/item-names'
import { ItemPath } from '../kit/item-path'
import { ScopeMark } from '../kit/scope-mark'
import { useSettingsDirectory, useSettingsProject } from '../kit/settings-directory'
import { beginAgent, listAgentNames, switchAgent } from './agent-actions'
import { AgentFields } from './agent-fields'
import { agentEditsOf, type AgentValues, readAgentValues, writeAgentValues } from './agent-values'
import { describeDisabledAgent } from './disabled-agent'
import { applyRuleChanges, withoutOwnRules } from './permission-rules'
import { PermissionsCard } from './permissions-card'

/** The agent that is selected in the list, or the new one. */
export function AgentPage() {
  const { t } = useI18n()
  const directory = useSettingsDirectory()
  const name = useAgentsStore((state) => state.selectedAgentName)
  // Looked up anew on each change of the store, so a record that was replaced there reaches the
  // page, and one that is gone leads to another page.
  const agent = useAgentsStore((state) => selectAgentsForDirectory(state, directory).find((one) => one.name === name))
  const disabled = useAgentsStore((state) => selectDisabledAgentsForDirectory(state, directory).find((one) => one.name === name))
  // Both are needed: a draft is kept while another agent is selected, and the draft's name may be
  // selected when there is no draft.
  const isDraft = useAgentsStore((state) => state.agentDraft !== null && name === draftName)
  if (isDraft) return <NewAgent />
  // The key gives each agent in each directory its own component state. Without it, the definition
  // of the agent before would stay in the form until the next one is read.
  if (agent) return <StoredAgent key={`${directory} ${agent.name}`} agent={agent} directory={directory} />
  // Comes after the stored agents, so a name that is in both lists opens as a stored one.
  if (disabled) {
    const { label, description } = describeDisabledAgent(disabled, t)
    const enable = () => void switchAgent(disabled.name, true, directory, t)
    return (
      <EmptyPage icon="eye-off" title={t('settings.agents.page.disabled.title', { name: label })} description={description}>
        <Button variant="outline" size="sm" onClick={enable}>
          {t('settings.agents.sidebar.actions.enable')}
        </Button>
      </EmptyPage>
    )
  }
  // Nothing is selected, or the selected name is in neither list.
  return (
    <EmptyPage icon="robot-2" title={t('settings.agents.page.empty.title')} description={t('settings.agents.page.empty.description')}>
      <Button variant="outline" size="sm" onClick={() => beginAgent(directory)}>
        {t('settings.agents.sidebar.actions.create')}
      </Button>
    </EmptyPage>
  )
}

/**
 * Edits the draft in the store. Nothing is sent before `create`, so typing and choosing do the
 * same here.
 */
function NewAgent() {
  const { t } = useI18n()
  const draft = useAgentsStore((state) => state.agentDraft)
  const place = useNewItemPlace(draft, 'user', useSettingsProject())
  const { scope, project, directory } = place
  const { setAgentDraft, setSelectedAgent, createAgent } = useAgentsStore.getState()
  // Stands below the hooks, as React needs them to run in the same order on every render. The
  // draft becomes null as soon as it is created or discarded.
  if (!draft) return null
  // The field keeps the text as typed. This derived name is the one that is checked and sent, and
  // an empty one is reported as a problem.
  const name = toItemName(draft.name ?? '')
  const change = (changes: Partial<AgentValues>) => {
    // Taken from the store and not from the render, so that two changes in a row build on each
    // other. Its `request` goes along because new sampling values replace only the two numbers in
    // the body and keep what else is there.
    const { agentDraft } = useAgentsStore.getState()
    setAgentDraft({ ...agentDraft, ...writeAgentValues(changes, agentDraft?.request) })
  }
  const create = async () => {
    showNewItemPlace(place)
    // Checked against the names of the directory where the agent is to go, hidden and disabled
    // agents included.
    if (isNameTaken(name, listAgentNames(directory))) throw new Error(t('settings.item.nameTaken', { name }))
    // `name` and `scope` come last, so that they win over the raw name and the scope in the draft.
    const result = await createAgent({ ...useAgentsStore.getState().agentDraft, name, scope }, directory)
    // Only reached when the agent was created. After a failure the draft is still there to try
    // again.
    setAgentDraft(null)
    // The user may have gone on to another one.
    if (useAgentsStore.getState().selectedAgentName === draftName) setSelectedAgent(name)
    tellWriteResult(result, t)
  }
  const discard = () => {
    // The selection goes too, since the draft's name would point at nothing.
    setAgentDraft(null)
    setSelectedAgent(null)
  }
  return (
    <SettingsPageFrame title={t('settings.agents.page.title.new')}>
      <DraftActions problem={name ? null : t('settings.item.nameRequired')} draft={draft} onCreate={create} onDiscard={discard}>
        <AgentFields values={readAgentValues(draft)} directory={directory} edit={change} choose={change}>
          <SettingsCardRow label={t('settings.item.name')} settingsItem="agents.name">
            <Input
              value={draft.name ?? ''}
              aria-label={t('settings.item.name')}
              className={fieldWidth}
              onChange={(event) => setAgentDraft({ ...draft, name: event.target.value })}
            />
          </SettingsCardRow>
          <ScopeChoice
            own="user"
            value={scope}
            project={project}
            onChange={(next, projectPath) => setAgentDraft({ ...draft, scope: next, projectPath })}
          />
        </AgentFields>
        <SettingsCard title={t('settings.agents.page.section.toolPermissions')} settingsItem="agents.permissions">
          <NoteRow text={t('settings.agents.page.permissionsLater')} />
        </SettingsCard>
      </DraftActions>
    </SettingsPageFrame>
  )
}

/**
 * The answers of two requests in one, so that the form never has the config without the
 * permissions.
 */
type Definition = AgentConfigAnswer & { permissions: AgentPermissionsAnswer }

/** As it is written, which isn't always how OpenCode lists it. */
function useDefinition(agent: AgentRecord, directory: string | null) {
  // Stays when a later read fails: `StoredAgent` looks at it first, so the form remains on screen.
  const [definition, setDefinition] = useState<Definition | null>(null)
  /** Why it can't be read; empty: nobody knows. */
  const [problem, setProblem] = useState<string | null>(null)
  // Its number means nothing. A change of it makes the effect read again.
  const [attempt, setAttempt] = useState(0)
  useEffect(() => {
    // Belongs to this run of the effect. When the agent or directory changes, the cleanup sets it
    // to false, and an answer that comes late can't overwrite that of the newer run.
    let isCurrent = true
    const { fetchAgentEntity, fetchAgentPermissions } = useAgentsStore.getState()
    const read = async () => {
      // Neither request depends on the other, so both run at once. If one rejects, the whole read
      // fails.
      const [entity, permissions] = await Promise.all([
        fetchAgentEntity(agent.name, directory),
        fetchAgentPermissions(agent.name, directory),
      ])
      if (!isCurrent) return
      // Null when either answer is missing, which sets `problem` to an empty text rather than to
      // null.
      const next = entity && permissions && { ...entity, permissions }
      setProblem(next ? null : '')
      // With the same content the old object is kept, so that `stored` in `AgentForm` isn't worked
      // out again for a record that changed in name only.
      if (next) setDefinition((known) => (isSameContent(known, next) ? known : next))
    }
    read().catch((error: unknown) => isCurrent && setProblem(explainFailure(error)))
    return () => {
      isCurrent = false
    }
    // The record is another one after every change of the agent, wherever that was made.
  }, [agent, directory, attempt])
  return { definition, problem, retry: () => setAttempt(attempt + 1) }
}

type StoredAgentProps = { agent: AgentRecord; directory: string | null }

function StoredAgent({ agent, directory }: StoredAgentProps) {
  const { t } = useI18n()
  const { definition, problem, retry } = useDefinition(agent, directory)
  // A definition wins over a problem. With neither, the read is still under way, and an empty
  // problem already counts as a failure.
  if (definition) return <AgentForm agent={agent} directory={directory} definition={definition} />
  if (problem === null) return <Placeholder isBusy />
  // Without a reason to show, the path of the agent is shown in its place, if it has one.
  return (
    <EmptyPage
      icon="error-warning"
      title={t('settings.agents.page.loadFailed', { name: agent.name })}
      description={problem || (agent.path ?? undefined)}
    >
      <TryAgainButton onClick={retry} />
    </EmptyPage>
  )
}

function AgentForm({ agent, directory, definition }: StoredAgentProps & { definition: Definition }) {
  const { t } = useI18n()
  const { name, path, scope, isFromElsewhere } = agent
  const { config, permissions } = definition
  // Takes the agent's own rules only; the effective ones would write inherited rules into the
  // agent on saving. The memo keeps the same object until the definition changes.
  const stored = useMemo(() => readAgentValues({ ...config, permissions: permissions.agent }), [config, permissions])
  const edits = useItemEdits<AgentValues>({
    of: agentEditsOf(directory, name),
    name,
    stored,
    merges: ['permissions'],
    lasting: ['description', 'system'],
    // `before` holds the values that the changes started from, which `saveAgent` needs to tell
    // what was done to the rules.
    save: (changes, before) => saveAgent(name, directory, changes, before, t),
  })
  const { values, edit, choose } = edits
  const isBuiltIn = isBuiltInAgent(agent)
  return (
    <SettingsPageFrame
      title={isBuiltIn ? formatAgentLabel([], name) : name}
      titleAccessory={!isFromElsewhere && <ScopeMark scope={isBuiltIn ? undefined : scope} />}
      description={isFromElsewhere ? t('settings.agents.page.elsewhere') : path && <ItemPath path={path} />}
      onBlurCapture={edits.onBlurCapture}
    >
      <SaveNotice edits={edits} />
      <AgentFields values={values} directory={directory} edit={edit} choose={choose} />
      <PermissionsCard
        rules={values.permissions}
        inherited={withoutOwnRules(permissions.effective, permissions.agent)}
        directory={directory}
        edit={(rules) => edit({ permissions: rules })}
        choose={(rules) => choose({ permissions: rules })}
      />
    </SettingsPageFrame>
  )
}

/**
 * Sends only the changed fields. Rules are a list that may have changed elsewhere since the page
 * read it, so the user's changes are applied to a fresh copy instead of replacing it. A rejection
 * reaches the caller, `useItemEdits`.
 */
async function saveAgent(
  name: string,
  directory: string | null,
  changes: Partial<AgentValues>,
  before: Partial<AgentValues>,
  t: Translate,
): Promise<void> {
  const { fetchAgentPermissions, updateAgent } = useAgentsStore.getState()
  const { permissions, ...rest } = changes
  const patch = writeAgentValues(rest)
  if (permissions) {
    // Read right before writing, so that rules added in the meantime are built upon.
    const present = await fetchAgentPermissions(name, directory)
    if (!present) throw new Error('The permissions could not be read again.')
    patch.permissions = applyRuleChanges(present.agent, before.permissions ?? [], permissions)
    // The stored rules may already be as the user wants them. Then there is nothing to write for
    // them.
    if (isSameContent(patch.permissions, present.agent)) delete patch.permissions
  }
  // If only the rules were changed and they turn out the same, the patch is {} and no request is
  // made.
  if (Object.keys(patch).length > 0) tellWriteResult(await updateAgent(name, patch, directory), t)
}
