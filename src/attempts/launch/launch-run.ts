/*
 * Starts the attempts of a parallel run. launchRun names the run once, plans its lanes and hands
 * each to startLane, which makes the session id, the worktree request where one is possible, and
 * the metadata that ties the session to the run, then calls startWork. All lanes share one run
 * object, so they carry the same group id, title and wish for a fusion. Nothing is awaited: the
 * key is returned without waiting for the sessions to start.
 */
import type { MultirunMetadata } from '../../contract/sessions'
import { spaceIdOfDirectory } from '../../contract/space-folders'
import { startWork, type WorkPlace } from '../../chat/outbox/start-work'
import type { ComposerContent } from '../../chat/composer/content/composer-content'
import { createSessionId } from '../../lib/message-id'
import { randomId } from '../../lib/random-id'
import { tellSessionStarted } from '../../sessions/drafts/started-sessions'
import type { NewSessionDraft } from '../../sessions/session-ui-store'
import type { WorktreeWish } from '../../sessions/worktrees/awaited-worktree'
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
    'selectedProjectId' | 'permissionMode' | 'projectContextPins' | 'targetFolderId' | 'pendingWorktreeRequestId'
  >
  agent: string | undefined
  fallbackTitle: string
}

/** Sends every lane on its way, and answers the key of the run. */
export function launchRun({ draft, content, place, agent, fallbackTitle }: Launch): string {
  // Needs at least one variant, whose text names the whole run. The slug is made from the title
  // after the fallback, so both agree.
  const title = titleOfRun(draft.variants[0]!.text) || fallbackTitle
  const { judge } = draft
  // Only a draft with a judge asks for a fusion. The launcher id lets AutoFusion follow just the
  // runs begun by its own launcher.
  const run: RunOfLane = {
    group: { kind: 'id', id: randomId() },
    groupSlug: slugOfRun(title),
    title,
    ...(judge && { autoFusion: { providerID: judge.providerID, modelID: judge.modelID, variant: judge.variant, agent, launcherId } }),
  }
  for (const lane of planLanes(draft)) {
    // The lane's prompt replaces the text of the shared content, while the rest goes to all lanes
    // alike. An empty base branch is passed on as undefined.
    startLane({
      run,
      lane,
      agent,
      place,
      content: { ...content, text: lane.prompt },
      worktree: draft.isolate ? { startRef: draft.baseBranch || undefined, setupCommands: draft.setupCommands ?? undefined } : null,
    })
  }
  return run.group.id
}

/**
 * The group is narrowed to the kind with an id, because startLane passes that id on as the start
 * group of the worktree.
 */
export type RunOfLane = Pick<MultirunMetadata, 'groupSlug' | 'title' | 'autoFusion'> & { group: { kind: 'id'; id: string } }

export type NewLane = {
  run: RunOfLane
  lane: Pick<PlannedLane, 'model' | 'runGroup' | 'index'>
  content: ComposerContent
  place: WorkPlace
  agent: string | undefined
  /** Null: it works in the folder itself. */
  worktree: (Pick<WorktreeWish, 'startRef' | 'createdFrom'> & { setupCommands?: readonly string[] }) | null
}

export function startLane({ run, lane, content, place, agent, worktree }: NewLane): void {
  const {
    model: { providerID, modelID, variant },
    runGroup,
    index,
  } = lane
  // Made here, before the session starts, so that the place and the membership name the same
  // session.
  const sessionId = createSessionId()
  const name = nameOfLane(lane, run.groupSlug)
  const projectId = place.selectedProjectId
  // Worktrees lie on the server's machine, where nothing holds back what was begun in an isolated space.
  const canLeave = spaceIdOfDirectory(place.directory) === null
  // All three must hold: a worktree is wished for, a project is selected, and the folder is
  // outside any space. Otherwise the lane works in the folder itself, without an error.
  const ownWorktree =
    worktree && projectId && canLeave
      ? {
          requestId: createWorktreeRequestId(),
          projectId,
          from: place.directory,
          startGroup: run.group.id,
          setupCommands: worktree.setupCommands,
          wish: {
            mode: 'new' as const,
            preferredName: name,
            branchName: name,
            worktreeName: name,
            startRef: worktree.startRef,
            createdFrom: worktree.createdFrom,
          },
        }
      : undefined
  // The mark follows the request just made, not the wish: a lane in a space that asked for a
  // worktree goes without both.
  const membership: MultirunMetadata = {
    version: 1,
    sessionID: sessionId,
    ...run,
    providerID,
    modelID,
    role: 'run',
    runGroup,
    index,
    ...(ownWorktree && { hasOwnWorktree: true }),
  }
  // A session that begins out of sight leaves its project folded, and the attempts would be hidden there.
  tellSessionStarted(place)
  // The place is spread first, so the lane's own id, title, metadata and worktree win over
  // whatever it brings along.
  startWork({
    place: { ...place, sessionId, title: titleOfLane(lane, run.title ?? run.groupSlug), metadata: { multirun: membership }, ownWorktree },
    choice: { providerID, modelID, variant, agent },
    prompt: content,
  })
}
