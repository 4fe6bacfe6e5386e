import type { ComposerContent } from '../../chat/composer/content/composer-content'
import { runKeyOf, useOutbox } from '../../chat/outbox/outbox'
import type { MultirunMetadata } from '../../contract/sessions'
import { findProjectForPath } from '../../git/worktrees/draft-worktree'
import { getGitBranches, getGitLog } from '../../git/api/branches-api'
import { checkIsGitRepository } from '../../git/api/repository-api'
import { resolveCopyPermissionMode } from '../../kit/pickers/permission-modes'
import { readSessionChoice } from '../../kit/pickers/use-session-selection'
import { randomId } from '../../lib/random-id'
import type { SessionRecord } from '../../runtime/opencode/records'
import type { MultiRunMembership } from '../../sessions/attempts/membership'
import type { MultiRunGroup, MultiRunMember } from '../../sessions/attempts/run-index'
import { readMorvalenMetadata, withMorvalenMetadata } from '../../sync/morvalen-metadata'
import { updateSessionMetadata } from '../../sessions/metadata/session-metadata'
import { readWorktreeBootstrap } from '../../sessions/worktrees/worktree-server'
import { type NewLane, startLane } from '../launch/launch-run'
import { findNextIndex, type LaneModel, slugOfRun, titleOfRun } from '../launch/plan-lanes'
import { readFirstPrompt } from './first-prompt'

const searchedCommits = 500

export class NotFirstPromptError extends Error {}

/** More models get the prompt that these lanes got, and worktrees if they have some. */
export async function addLanes(run: MultiRunGroup, runGroup: string | undefined, models: readonly LaneModel[]): Promise<void> {
  const source = run.lanes.find(({ membership }) => membership.runGroup === runGroup) ?? run.lanes[0]
  const prompt = source && (await readFirstPrompt(source.session))
  if (!prompt) throw new Error('The run prompt could not be read')
  // The other attempts may still be on their way, or archived.
  const isIsolated =
    run.lanes.length === 1 ||
    run.lanes.some(({ session, membership }) => membership.hasOwnWorktree || session.directory !== source.session.directory)
  const place = await findPlace(source.session, isIsolated)
  const starting = useOutbox.getState().messages.filter((message) => runKeyOf(message) === run.key)
  const memberships = [
    ...run.lanes.map(({ membership }) => membership),
    ...starting.flatMap(({ draft }) => draft?.metadata?.multirun ?? []),
  ]
  for (const model of models) memberships.push(copyLane({ source, content: prompt.content, model, memberships, place }))
}

/** Makes a run of an ordinary chat, and of attempts by other models at its first prompt. Answers the key of the run. */
export async function askOtherModels(session: SessionRecord, promptId: string, models: readonly LaneModel[]): Promise<string> {
  const prompt = await readFirstPrompt(session)
  if (prompt?.messageId !== promptId) throw new NotFirstPromptError('Only the first prompt of a chat can go to other models')
  if (!session.model) throw new Error('The chat has no model to compare against')
  // All that can fail comes before the first attempt, so that a second try doesn't begin some of them twice.
  const place = await findPlace(session, true)
  const title = (session.title.trim() || titleOfRun(prompt.content.text)).slice(0, 200)
  const membership: MultiRunMembership = {
    version: 1,
    sessionID: session.id,
    group: { kind: 'id', id: randomId() },
    groupSlug: slugOfRun(title),
    title: title || undefined,
    providerID: session.model.providerID,
    modelID: session.model.id,
    role: 'run',
    promptId,
  }
  const marked = await updateSessionMetadata(session.id, session.directory, (held) => withMorvalenMetadata(held, { multirun: membership }))
  const source = { sessionId: session.id, session: marked, membership }
  const memberships = [membership]
  for (const model of models) memberships.push(copyLane({ source, content: prompt.content, model, memberships, place }))
  return membership.group.id
}

type Copy = {
  source: MultiRunMember
  content: ComposerContent
  model: LaneModel
  /** Of the lanes that there are already. */
  memberships: readonly MultirunMetadata[]
  place: CopyPlace
}

/** `worktree`: null where it works in the same folder. */
type CopyPlace = Pick<NewLane, 'place' | 'worktree'>

async function findPlace(session: SessionRecord, isIsolated: boolean): Promise<CopyPlace> {
  const { directory } = session
  const project = findProjectForPath(directory)
  const canIsolate = isIsolated && project !== null && (await checkIsGitRepository(directory))
  const { project_context_pins: projectContextPins } = readMorvalenMetadata(session)
  return {
    place: { directory, selectedProjectId: project?.id, projectContextPins, permissionMode: resolveCopyPermissionMode(session.id) },
    worktree: canIsolate ? { startRef: await findStart(session), createdFrom: await findOrigin(directory) } : null,
  }
}

/** Answers what the new lane says of itself. */
function copyLane({ source: { session, membership }, content, model, memberships, place }: Copy): MultiRunMembership {
  const { group, groupSlug, title, runGroup } = membership
  const index = findNextIndex(memberships, model, runGroup)
  // The session may only be lent the one that it works with.
  const agent = readSessionChoice(session.id)?.agent ?? session.agent
  startLane({ run: { group, groupSlug, title }, lane: { model, runGroup, index }, content, agent, ...place })
  return { ...membership, providerID: model.providerID, modelID: model.modelID, index }
}

/** Where the session began: whoever gets its prompt, too, must find what was done before, and not its own work. */
async function findStart({ directory, time }: SessionRecord): Promise<string> {
  // Git knows only the second of a change. What was committed within the one in which the session began may be its own work.
  const second = Math.floor(time.created / 1000) - 1
  const [then] = (await getGitLog(directory, { to: `HEAD@{${second}}`, maxCount: 1 }).catch(() => null))?.all ?? []
  // Git forgets after some months where the folder stood.
  if (then && Date.parse(then.date) <= time.created) return then.hash
  const { all } = await getGitLog(directory, { maxCount: searchedCommits })
  const start = all.find(({ date }) => Date.parse(date) <= second * 1000) ?? all.at(-1)
  return start?.hash ?? 'HEAD'
}

/** The branch that the work in a folder is meant for. In a worktree the agent may have gone on to a branch of its own. */
export async function findOrigin(directory: string): Promise<string | undefined> {
  const origin = (await readWorktreeBootstrap(directory))?.createdFrom
  if (origin) return origin
  const { current } = await getGitBranches(directory, { remote: 'local' })
  return current === 'HEAD' ? undefined : current
}
