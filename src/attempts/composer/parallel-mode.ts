/*
 * Makes composers send to several models at once. On loading it starts to follow the draft store,
 * and for each draft that is on it publishes a send mode with a label, a check, the bar and
 * `launch` as what sends. `launch` checks the draft, starts the run, puts a cleared draft in the
 * place of the old one and opens the run's comparison. The launched draft is handed to
 * `followLaunch`, which can restore it if no attempt begins.
 */
import type { Composer } from '../../chat/composer/composer-types'
import { onContentMoved, takeContent } from '../../chat/composer/content/composer-content'
import { changeComposerText, getComposerText } from '../../chat/composer/content/composer-texts'
import { setSendModes } from '../../chat/composer/submit/send-mode'
import { selectProvidersForDirectory } from '../../config/config-reads'
import { useConfigStore } from '../../config/config-store'
import { findProviderModel } from '../../config/models/provider-records'
import { spaceIdOfDirectory } from '../../contract/space-folders'
import { useGitStore } from '../../git/state/git-store'
import { translateNow } from '../../i18n/translate-now'
import { normalizePath } from '../../lib/paths'
import { identityOfDraftKey } from '../../sessions/drafts/composer-drafts'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useUIStore } from '../../shell/ui-store'
import { toast } from '../../ui/toast'
import { launchRun } from '../launch/launch-run'
import { findLaunchGap } from '../launch/plan-lanes'
import { ParallelBar } from './parallel-bar'
import { followLaunch } from './launched-drafts'
import {
  countAttempts,
  createParallelDraft,
  findGoneModel,
  fitToProject,
  keepText,
  type ParallelDraft,
  withoutStart,
} from './parallel-draft'
import {
  enterParallelDraft,
  getParallelDraft,
  leaveParallelDraft,
  moveParallelDraft,
  setParallelDraft,
  useParallelDrafts,
} from './parallel-store'

/** From now on what is written there goes to several models. */
export function enterParallelMode({ target: { identity } }: Composer, prompt: string): void {
  // An empty prompt leaves alone what is already typed.
  if (prompt) changeComposerText(identity, { text: prompt })
  // Without a current model, or with the automatic one, the new draft starts with no models at
  // all.
  enterParallelDraft(identity, () => createParallelDraft(readCurrentModel()))
}

function readCurrentModel() {
  const { currentProviderId: providerID, currentModelId: modelID, currentVariant: variant, providers } = useConfigStore.getState()
  if (!providerID || !modelID) return null
  return { providerID, modelID, variant, displayName: findProviderModel(providers, providerID, modelID)?.name }
}

function describeLaunchGap(draft: ParallelDraft): string | null {
  const gap = findLaunchGap(draft)
  if (!gap) return null
  // A gap with a letter belongs to one prompt and names it; one without a letter has a message of
  // its own.
  return gap.letter
    ? translateNow(`chat.parallel.gap.${gap.what}Of`, { variant: gap.letter })
    : translateNow(`chat.parallel.gap.${gap.what}`)
}

function showModes(): void {
  const held = Object.entries(useParallelDrafts.getState()).filter(([, { isOn }]) => isOn)
  setSendModes(
    Object.fromEntries(
      held.map(([key, { draft }]) => {
        const count = countAttempts(draft)
        // The stored text of the active prompt lags behind the composer, so the check puts the
        // current text in first. Otherwise a prompt just typed could still be reported by its old
        // text.
        const describeGap = (text: string) => describeLaunchGap(keepText(draft, text))
        const makesWorktrees = draft.isolate && spaceIdOfDirectory(identityOfDraftKey(key).directory) === null
        const label = translateNow('chat.parallel.runAria', { count })
        return [key, { label, describeGap, makesWorktrees, Bar: ParallelBar, send: launch }]
      }),
    ),
  )
}
useParallelDrafts.subscribe(showModes)
// The subscription reports later changes only. Drafts that are already in the store need this
// first call.
showModes()

// A session has no use for them.
onContentMoved((from, to) => to.identity.sessionId === null && moveParallelDraft(from.identity, to.identity))

/** The text leaves the composer in the same moment, so that a second press finds nothing. */
function launch({ target, readChoice, onSent }: Composer): void {
  const { identity } = target
  const held = getParallelDraft(identity)
  if (!held) return
  const {
    selectedProjectId,
    directoryOverride,
    target: kind,
    permissionMode,
    projectContextPins,
    targetFolderId,
    pendingWorktreeRequestId,
  } = useSessionUiStore.getState().newSessionDraft
  // The composer's text has to be read here, before `takeContent` takes it away further down.
  const draft = fitToProject(keepText(held, getComposerText(identity).text), selectedProjectId)
  // From here to the start of the run each check only shows a message and returns. Nothing has
  // been taken or stored by then, so the prompt stays in the composer.
  if (kind === 'chat' || !selectedProjectId || !directoryOverride) return void toast.error(translateNow('chat.parallel.toast.noProject'))
  const missing = describeLaunchGap(draft)
  if (missing) return void toast.error(missing)
  // While no providers are known for the folder, no model counts as gone and the launch goes on.
  const gone = findGoneModel(draft, selectProvidersForDirectory(useConfigStore.getState(), directoryOverride))
  if (gone) return void toast.error(translateNow('chat.parallel.toast.modelGone', { model: gone.displayName ?? gone.modelID }))
  const isNoRepository = useGitStore.getState().directories.get(normalizePath(directoryOverride))?.isGitRepo === false
  // The result goes into the run alone. `draft` keeps the user's own choice, which is what later
  // launches and a restored draft begin with.
  const isolate = draft.isolate && !isNoRepository && spaceIdOfDirectory(directoryOverride) === null
  const runKey = launchRun({
    draft: { ...draft, isolate },
    content: takeContent(target),
    place: {
      directory: directoryOverride,
      selectedProjectId,
      permissionMode,
      projectContextPins,
      targetFolderId,
      // Attempts without worktrees of their own share the one that was asked for just before.
      pendingWorktreeRequestId: isolate ? null : pendingWorktreeRequestId,
    },
    agent: readChoice()?.agent ?? useConfigStore.getState().currentAgentName,
    fallbackTitle: translateNow('chat.parallel.defaultTitle'),
  })
  // Whoever does it again most likely means the same models.
  setParallelDraft(identity, { ...withoutStart(draft), variants: [{ text: '', models: draft.variants[0]!.models }], active: 0 })
  leaveParallelDraft(identity)
  // This is the draft from before the clearing, with all prompts and their texts, the base branch
  // and the commands: `comeBack` needs them to restore what was launched.
  followLaunch({ runKey, identity, draft })
  onSent()
  useUIStore.getState().setRunOverviewKey(runKey)
}
