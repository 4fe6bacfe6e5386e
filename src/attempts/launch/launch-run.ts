import type { MultirunMetadata } from '../../contract/sessions'
import { type StartedWork, startWork, type WorkPlace } from '../../chat/outbox/start-work'
import type { ComposerContent } from '../../chat/composer/content/composer-content'
import { createSessionId } from '../../lib/message-id'
import { randomId } from '../../lib/random-id'
import type { NewSessionDraft } from '../../sessions/session-ui-store'
import { createWorktreeRequestId } from '../../sessions/worktrees/pending-worktree-requests'
import type { ParallelDraft } from '../composer/parallel-draft'
import { launcherId } from './launcher-id'
import { nameOfLane, planLanes, type PlannedLane, slugOfRun, titleOfLane, titleOfRun } from './plan-lanes'

export type Launch = {
  draft: ParallelDraft
  /** What goes to all of them beside the texts. */
  content: ComposerContent
  /** The place of the draft that it was written in. */
  place: { directory: string } & Pick<
    NewSessionDraft,
    'selectedProjectId' | 'permissionMode' | 'projectContextPins' | 'syntheticParts' | 'targetFolderId' | 'pendingWorktreeRequestId'
  >
  agent: string | undefined
  fallbackTitle: string
}

/** Sends every lane on its way. `hasBegun`: at least one of them got a session. */
export function launchRun({ draft, content, place, agent, fallbackTitle }: Launch): { runKey: string; hasBegun: Promise<boolean> } {
  const title = titleOfRun(draft.variants[0]!.text) || fallbackTitle
  const { judge } = draft
  const run: RunOfLane = {
    group: { kind: 'id', id: randomId() },
    groupSlug: slugOfRun(title),
    title,
    ...(judge && { autoFusion: { providerID: judge.providerID, modelID: judge.modelID, variant: judge.variant, agent, launcherId } }),
  }
  const started = planLanes(draft).map((lane) => {
    return startLane({
      run, lane, agent, place,
      content: { ...content, text: lane.prompt },
      worktree: draft.isolate ? { startRef: draft.baseBranch || undefined, setupCommands: draft.setupCommands ?? undefined } : null,
    })
  })
  const hasBegun = Promise.all(started.map(({ placed }) => placed)).then((folders) => folders.some((folder) => folder !== null))
  return { runKey: run.group.id, hasBegun }
}

export type RunOfLane = Pick<MultirunMetadata, 'groupSlug' | 'title' | 'autoFusion'> & { group: { kind: 'id'; id: string } }

export type NewLane = {
  run: RunOfLane
  lane: Pick<PlannedLane, 'model' | 'runGroup' | 'index'>
  content: ComposerContent
  place: WorkPlace
  agent: string | undefined
  /** Null: it works in the folder itself. */
  worktree: { startRef?: string; setupCommands?: readonly string[] } | null
}

export function startLane({ run, lane, content, place, agent, worktree }: NewLane): StartedWork {
  const { model: { providerID, modelID, variant }, runGroup, index } = lane
  const sessionId = createSessionId()
  const name = nameOfLane(lane, run.groupSlug)
  const projectId = place.selectedProjectId
  const ownWorktree = worktree && projectId ? {
    requestId: createWorktreeRequestId(), projectId, from: place.directory, startGroup: run.group.id, setupCommands: worktree.setupCommands,
    wish: { mode: 'new' as const, preferredName: name, branchName: name, worktreeName: name, startRef: worktree.startRef },
  } : undefined
  const membership: MultirunMetadata = {
    version: 1, sessionID: sessionId, ...run, providerID, modelID, role: 'run', runGroup, index, ...(ownWorktree && { hasOwnWorktree: true }),
  }
  return startWork({
    place: { ...place, sessionId, title: titleOfLane(lane, run.title ?? run.groupSlug), metadata: { multirun: membership }, ownWorktree },
    choice: { providerID, modelID, variant, agent },
    prompt: content,
  })
}
