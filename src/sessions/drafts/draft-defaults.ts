/*
 * Gives a new session the agent, model and variant of the project it is moved to, and activates
 * its folder. Defaults are applied at once and again when the folder has loaded, the second time
 * only if the draft is still shown, the server is the same and nothing was chosen by hand. A
 * counter shared by all calls makes an older one give up as soon as a newer one has started.
 */
import { applyDefaultModelAgentSelection } from '../../config/choices/apply-defaults'
import { useConfigStore } from '../../config/config-store'
import type { DirectoryConfigEntry } from '../../config/directory-config'
import { activateDirectory, tellOtherAgent } from '../../config/loading/activate-directory'
import { captureRuntime } from '../../runtime/runtime-guard'
import { findProjectForDirectory } from '../projects/find-project'
import { type ProjectRecord, useProjectsStore } from '../projects/projects-store'
import { type NewSessionDraft, useSessionUiStore } from '../session-ui-store'

/** Raised with every application: only the newest may still change anything once it has waited. */
let newest = 0

/**
 * A selected project that is not in the list gives null, without falling back to the owner of the
 * folder.
 */
function findDraftProject({ selectedProjectId, directoryOverride }: NewSessionDraft): ProjectRecord | null {
  const { projects } = useProjectsStore.getState()
  if (selectedProjectId) return projects.find(({ id }) => id === selectedProjectId) ?? null
  const { availableWorktreesByProject } = useSessionUiStore.getState()
  return findProjectForDirectory(projects, availableWorktreesByProject, directoryOverride)?.project ?? null
}

function directoryOf(draft: NewSessionDraft): string | null {
  return draft.directoryOverride ?? findDraftProject(draft)?.path ?? null
}

/** The draft goes to another place: agent, model and variant follow that project's defaults, unless the user chose them. */
export function applyDraftDefaults(draft: NewSessionDraft, previous: NewSessionDraft | null): void {
  // Leaves the counter alone. An application that still waits is stopped by isStillShown instead.
  if (!draft.open) return
  const project = draft.target === 'project' ? findDraftProject(draft) : null
  const directory = draft.directoryOverride ?? project?.path ?? null
  const isSameDraft = previous?.open && previous.draftId === draft.draftId && previous.target === draft.target
  // Other changes to a draft, such as its permission mode, end here and load nothing again.
  if (isSameDraft && directoryOf(previous) === directory) return

  // Without a previous draft the first comparison is already true, so the second never reads from
  // null.
  const isProjectChanged = previous?.target !== draft.target || previous.selectedProjectId !== draft.selectedProjectId
  // Read before the activation and the defaults, either of which may replace the agent. The name
  // is compared once both are done.
  const { agentSelectionSource, currentAgentName: formerAgent } = useConfigStore.getState()
  const isAgentLeft = isProjectChanged && previous?.open && agentSelectionSource === 'manual'
  newest += 1
  // If a second call starts while the first waits, the first holds 1 and finds 2 in the counter,
  // so it stops.
  const own = newest
  const runtime = captureRuntime()
  const applyDefaults = () => {
    if (!isProjectChanged) return
    applyDefaultModelAgentSelection({
      projectDefaultAgent: project?.defaultAgent,
      projectDefaultModel: project?.defaultModel,
      projectDefaultVariant: project?.defaultVariant,
    })
  }
  // A model chosen by hand is kept only when a project's draft changes its folder but not its
  // project.
  const activation = activateDirectory(directory, { preserveManualModel: !isProjectChanged && draft.target === 'project' })
  applyDefaults()
  // What the folder offers is known only then.
  activation
    .then(() => {
      // The user may have picked something during the wait, and the defaults must not overwrite
      // that.
      if (own !== newest || !runtime.isCurrent() || !isStillShown(draft) || isChosenByHand()) return
      applyDefaults()
      // The words went along, and this one may do more with them.
      if (isAgentLeft && useConfigStore.getState().currentAgentName !== formerAgent) tellOtherAgent('chat.modelControls.agentLeft')
    })
    .catch(() => {})
}

/**
 * The folder is not compared, as a change of folder starts a newer application that the counter
 * already catches.
 */
function isStillShown(draft: NewSessionDraft): boolean {
  const { currentSessionId, newSessionDraft: shown } = useSessionUiStore.getState()
  return (
    currentSessionId === null &&
    shown.open &&
    shown.draftId === draft.draftId &&
    shown.target === draft.target &&
    shown.selectedProjectId === draft.selectedProjectId
  )
}

/**
 * An override of null counts as a choice too, since only undefined means that there is none.
 * Without an argument the current state is judged.
 */
export function isChosenByHand(choice: DirectoryConfigEntry = useConfigStore.getState()): boolean {
  const { selectionSource, agentSelectionSource, currentVariantSelection } = choice
  return selectionSource === 'manual' || agentSelectionSource === 'manual' || currentVariantSelection.override !== undefined
}
