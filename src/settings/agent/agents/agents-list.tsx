/*
 * Shows the agents of the settings directory in sections and offers the actions for each. The
 * agents, the draft and the selection come from the store, so an action only has to change the
 * store for the rows to follow. Renaming and deleting ask in a dialog first, and both take into
 * account the unsaved edits of the agent's page, found by the key from `agentEditsOf`. Which
 * actions a row has depends on where its agent comes from and on whether it is the last primary
 * one.
 */
import { formatAgentLabel } from '../../../config/agent-labels'
import { isAgentListedInSettings, isBuiltInAgent } from '../../../config/catalogues/agent-definitions'
import {
  type DisabledAgent,
  selectAgentsForDirectory,
  selectDisabledAgentsForDirectory,
  useAgentsStore,
} from '../../../config/catalogues/agents-store'
import { useI18n } from '../../../i18n/i18n-provider'
import { joinSentences } from '../../../i18n/join-sentences'
import type { AgentRecord } from '../../../runtime/opencode/records'
import { explainFailure } from '../../../sessions/describe-failure'
import { Icon, type IconName } from '../../../ui/icons/icon'
import { toast } from '../../../ui/toast'
import { mayReplaceDraft } from '../kit/editing/drafts'
import { deleteItem, itemEditsKey, saveItem } from '../kit/editing/item-edits'
import { tellWriteResult } from '../kit/editing/write-result'
import { useItemDialog } from '../kit/lists/item-dialogs'
import { isNameTaken } from '../kit/item-names'
import { ItemList, type ItemSection } from '../kit/lists/item-list'
import { type ItemAction, type ListedItem, toDraftRow } from '../kit/lists/item-row'
import { useListLoad } from '../kit/lists/use-list-load'
import { SettingsProjectSelector } from '../kit/project-selector'
import { useSettingsDirectory } from '../kit/settings-directory'
import { beginAgent, copyAgent, isLastPrimaryAgent, listAgentNames, switchAgent } from './agent-actions'
import { agentEditsOf } from './agent-values'
import { describeDisabledAgent } from './disabled-agent'

/**
 * The mode "all" has no entry, so its rows carry no marker.
 */
const modeIcons: Partial<Record<AgentRecord['mode'], IconName>> = { primary: 'chat-3', subagent: 'node-tree' }

/**
 * `onItemSelect` is given where a choice leads on to another view. It is called after a selection,
 * a new draft or a successful copy, and its presence also keeps rows from being marked as
 * selected.
 */
export function AgentsList({ onItemSelect }: { onItemSelect?: () => void }) {
  const { t } = useI18n()
  const directory = useSettingsDirectory()
  const agents = useAgentsStore((state) => selectAgentsForDirectory(state, directory))
  const disabled = useAgentsStore((state) => selectDisabledAgentsForDirectory(state, directory))
  const draft = useAgentsStore((state) => state.agentDraft)
  const selected = useAgentsStore((state) => state.selectedAgentName)
  const { ask, dialog } = useItemDialog()
  const loading = useListLoad(loadLists, directory)

  const select = (name: string) => {
    useAgentsStore.getState().setSelectedAgent(name)
    onItemSelect?.()
  }
  const duplicate = async (agent: AgentRecord) => {
    // There is room for one draft only, and a copy would overwrite it. Any answer but a yes ends
    // here with the draft untouched.
    if (!(await mayReplaceDraft(useAgentsStore.getState().agentDraft, t))) return
    try {
      await copyAgent(agent, directory)
      // Not reached when copying fails, so the user stays at the list and sees the message there.
      onItemSelect?.()
    } catch (error) {
      toast.error(explainFailure(error))
    }
  }
  const rename = (agent: AgentRecord) =>
    ask({
      kind: 'rename',
      title: t('settings.agents.sidebar.renameDialog.title', { name: agent.name }),
      description: t('settings.agents.sidebar.renameDialog.description'),
      name: agent.name,
      // The agent's own name goes along, since it is among the taken ones too.
      findProblem: (next) =>
        isNameTaken(next, listAgentNames(directory), agent.name) ? t('settings.item.nameTaken', { name: next }) : null,
      // Edits are kept under the directory and the old name, so they have to be saved before that
      // name is gone. If that doesn't succeed, the error stops the renaming.
      async run(next) {
        // What is typed on its page belongs to it.
        if (!(await saveItem(itemEditsKey(agentEditsOf(directory, agent.name))))) throw new Error(t('settings.item.unsavedFirst'))
        tellWriteResult(await useAgentsStore.getState().renameAgent(agent.name, next, directory), t)
      },
    })
  // The text says what is deleted: a file if the path ends in ".md", otherwise, also without a
  // path, an entry.
  const remove = ({ name, scope, path }: Pick<AgentRecord, 'name' | 'scope' | 'path'>) =>
    ask({
      kind: 'remove',
      title: t('settings.agents.sidebar.dialog.deleteTitle', { name }),
      description: joinSentences([
        t('settings.agents.sidebar.dialog.deleteDescription'),
        t(path?.endsWith('.md') ? 'settings.item.file' : 'settings.item.entry'),
      ]),
      path,
      action: t('settings.common.actions.delete'),
      async run() {
        const { deleteAgent } = useAgentsStore.getState()
        // The same key under which the agent's page keeps its edits.
        const key = itemEditsKey(agentEditsOf(directory, name))
        tellWriteResult(await deleteItem(key, () => deleteAgent(name, scope, directory)), t)
      },
    })

  const duplicateAction = (agent: AgentRecord): ItemAction => {
    return { label: t('settings.common.actions.duplicate'), icon: 'file-copy', onSelect: () => void duplicate(agent) }
  }
  // Built-in agents and those from elsewhere can be duplicated and disabled, but not renamed or
  // deleted. The last primary agent loses both disabling and deleting, so one of the user's own
  // keeps renaming and duplicating.
  const toRow = (agent: AgentRecord): ListedItem => {
    const { name, description, mode, group, scope, isFromElsewhere } = agent
    const isBuiltIn = isBuiltInAgent(agent)
    const isOwn = !isBuiltIn && !isFromElsewhere
    const isNeeded = isLastPrimaryAgent(agent, directory)
    const icon = modeIcons[mode]
    // `name` stays whole, as it is what gets selected, while the label drops the group that
    // already heads the section: "team/critic" in the group "team" reads "critic". A name that
    // doesn't begin with its group is shown in full.
    return {
      name,
      label: group && name.startsWith(`${group}/`) ? name.slice(group.length + 1) : isBuiltIn ? formatAgentLabel([], name) : name,
      description,
      marker: icon && <Icon name={icon} className="size-3.5 shrink-0 text-faint-foreground" />,
      isOfProject: !isBuiltIn && scope === 'project',
      actions: [
        ...(isOwn ? [{ label: t('settings.common.actions.rename'), icon: 'edit', onSelect: () => rename(agent) } as const] : []),
        duplicateAction(agent),
        ...(isNeeded
          ? []
          : [
              {
                label: t('settings.agents.sidebar.actions.disable'),
                icon: 'eye-off',
                onSelect: () => void switchAgent(name, false, directory, t),
              } as const,
            ]),
        ...(!isOwn || isNeeded
          ? []
          : [
              {
                label: t('settings.common.actions.delete'),
                icon: 'delete-bin',
                isDestructive: true,
                onSelect: () => remove(agent),
              } as const,
            ]),
      ],
    }
  }
  // Offers nothing but enabling.
  const toDisabledRow = (agent: DisabledAgent): ListedItem => ({
    name: agent.name,
    ...describeDisabledAgent(agent, t),
    isMuted: true,
    actions: [
      { label: t('settings.agents.sidebar.actions.enable'), icon: 'eye', onSelect: () => void switchAgent(agent.name, true, directory, t) },
    ],
  })

  // An agent that is in both lists appears only among the disabled ones. `toSorted` makes a new
  // array and leaves the one from the store in its order.
  const listed = agents
    .filter((agent) => isAgentListedInSettings(agent) && !disabled.some(({ name }) => name === agent.name))
    .toSorted((one, other) => one.name.localeCompare(other.name))
  const own = listed.filter((agent) => !isBuiltInAgent(agent) && !agent.isFromElsewhere)
  // Agents without a group add nothing, and the set drops repeats: the groups b, none, a, b become
  // a, b.
  const groups = [...new Set(own.flatMap(({ group }) => group ?? []))].sort((one, other) => one.localeCompare(other))
  // Called without a group, it finds the agents that have none, because their `group` is undefined
  // as well.
  const rowsOf = (group?: string) => own.filter((agent) => agent.group === group).map(toRow)
  // The prefix in the ids keeps a group that is named "own" apart from the section "own".
  const sections: ItemSection[] = [
    { id: 'draft', items: draft ? [toDraftRow(draft, t('settings.agents.page.title.new'))] : [] },
    { id: 'own', title: t('settings.agents.sidebar.section.custom'), items: rowsOf() },
    ...groups.map((group) => ({ id: `group ${group}`, title: group, foldKey: `agents ${group}`, items: rowsOf(group) })),
    { id: 'built-in', title: t('settings.agents.sidebar.section.builtIn'), items: listed.filter(isBuiltInAgent).map(toRow) },
    {
      id: 'elsewhere',
      title: t('settings.agents.sidebar.section.elsewhere'),
      items: listed.filter(({ isFromElsewhere }) => isFromElsewhere).map(toRow),
    },
    { id: 'disabled', title: t('settings.agents.sidebar.section.disabled'), items: disabled.map(toDisabledRow) },
  ]
  const begin = () => {
    // Goes back to a draft that is already begun, so unlike `duplicate` it needs no question
    // first.
    beginAgent(directory)
    onItemSelect?.()
  }
  return (
    <>
      <ItemList
        title={t('settings.agents.sidebar.title')}
        add={{ label: t('settings.agents.sidebar.actions.create'), onAdd: begin }}
        header={<SettingsProjectSelector />}
        sections={sections}
        // Where a choice leads on, nothing is chosen yet.
        selected={onItemSelect ? null : selected}
        onSelect={select}
        empty={{
          icon: 'robot-2',
          title: t('settings.agents.sidebar.empty.title'),
          description: t('settings.agents.sidebar.empty.description'),
        }}
        {...loading}
      />
      {dialog}
    </>
  )
}

/**
 * Stands outside the component, so that `useListLoad` gets the same function on every render.
 */
async function loadLists(directory: string | null): Promise<boolean> {
  const { loadAgents, loadDisabledAgents } = useAgentsStore.getState()
  // Both lists load at once, and both are waited for. The answer tells only whether the agents
  // were loaded, but a rejection of either rejects the whole.
  const [isLoaded] = await Promise.all([loadAgents(directory), loadDisabledAgents(directory)])
  return isLoaded
}
