/*
 * Turns the finished attempts of a run into one more session, in which a judge model makes a
 * single result of them. Replies, first prompts and changes are read in parallel, attempts without
 * a reply are dropped, worktrees are snapshotted where the result is to be code, and all of it
 * goes to startWork as synthetic parts beside a short visible prompt. Much of this awaits, so the
 * runtime is checked twice and the run's members are looked up afresh at the end. After that last
 * check nothing awaits, so no other code can change the run before startWork is called.
 */
import { startWork } from '../../chat/outbox/start-work'
import { useConfigStore } from '../../config/config-store'
import { renderMagicPrompt } from '../../config/magic-prompts'
import { findProviderModel } from '../../config/models/provider-records'
import type { MultirunMetadata } from '../../contract/sessions'
import { spaceIdOfDirectory } from '../../contract/space-folders'
import { findProjectForPath } from '../../git/worktrees/draft-worktree'
import { snapshotWorktree } from '../../git/worktrees/worktrees-api'
import { resolveCopyPermissionMode } from '../../kit/pickers/permission-modes'
import { createSessionId } from '../../lib/message-id'
import { captureRuntime } from '../../runtime/runtime-guard'
import { getMultiRunIndex, type MultiRunGroup, type MultiRunMember } from '../../sessions/attempts/run-index'
import { createWorktreeRequestId } from '../../sessions/worktrees/pending-worktree-requests'
import { findOrigin } from '../actions/add-lane'
import { readFirstPrompt } from '../actions/first-prompt'
import { snapshotRefOf } from '../actions/keep-lane'
import type { JudgeChoice } from '../composer/parallel-draft'
import { readFinalReply } from '../overview/final-reply'
import { labelOfMember } from '../overview/member-label'
import { readOwnChanges } from '../overview/own-changes'
import { readAttemptDiffs } from './attempt-diff'
import { type FusionAttempt, isAboutCode, writeFusionInputs } from './fusion-inputs'

/** Fewer than two attempts have said anything. */
export class NothingToFuseError extends Error {}

/** Somebody has archived one of the attempts, or taken it out, while they were read. */
export class RunChangedError extends Error {}

/**
 * The sources have to be members of the run: the ids of those that answered are compared with its
 * member list before the start.
 */
type Fusion = { run: MultiRunGroup; sources: readonly MultiRunMember[]; judge: JudgeChoice; agent?: string }

/** A session of the run that makes one result of these attempts, out of sight. */
export async function startFusion({ run, sources, judge, agent }: Fusion): Promise<void> {
  // Taken before the first await, so that both later checks compare with the runtime this call
  // began in.
  const runtime = captureRuntime()
  // One failed read rejects the whole call, before any snapshot is made.
  const read = await Promise.all(
    sources.map(async (source) => {
      const [reply, prompt, diff] = await Promise.all([
        readFinalReply(source.session),
        readFirstPrompt(source.session),
        readOwnChanges(source.session),
      ])
      return { source, reply: reply.text, hasGoneOn: reply.hasGoneOn, prompt: prompt?.content.text ?? '', diff }
    }),
  )
  runtime.assertCurrent()
  // An empty reply drops the attempt from here on. Of three sources with one silent, two go on,
  // and the silent one may even leave the run without stopping the fusion.
  const finished = read.filter(({ reply }) => reply)
  if (finished.length < 2) throw new NothingToFuseError('Fewer than two attempts have an answer')
  const [first] = finished
  // The first attempt with an answer stands for all of them: its directory decides the project,
  // and where the diffs are read.
  const { directory } = first!.source.session
  // What was answered in an isolated space must not guide an agent outside.
  const project = spaceIdOfDirectory(directory) === null ? findProjectForPath(directory) : null
  // Without a project there is no worktree to build in, so the judge then writes a text answer
  // even if files were changed. One attempt without a stat has the same effect.
  const isCode = project !== null && isAboutCode(finished.map(({ diff }) => diff))

  const attempts: FusionAttempt[] = []
  // One after another: each snapshot is awaited before the next begins, and the order of the
  // attempts stays that of the sources.
  for (const { source, reply, hasGoneOn, prompt, diff } of finished) {
    const label = labelOfMember(source, run.variants.length > 1)
    // The ref is made from run and session, so each attempt is kept under its own.
    const snapshot = isCode ? await snapshotWorktree(source.session.directory, snapshotRefOf(run.key, source.sessionId)) : undefined
    // Spreading undefined adds no key, so a text attempt has no code at all, which is what
    // writeFusionInputs looks for.
    attempts.push({ label, reply, hasGoneOn, prompt, ...(snapshot && diff && { code: { snapshot, stat: diff } }) })
  }
  const codes = attempts.flatMap(({ code }) => code ?? [])
  const limit = findProviderModel(useConfigStore.getState().providers, judge.providerID, judge.modelID)?.limit?.context
  const diffs =
    codes.length > 0
      ? await readAttemptDiffs(
          directory,
          codes.map(({ snapshot }) => snapshot),
          limit,
        )
      : []
  // These are the same objects that sit inside the attempts, so setting the diff here is enough
  // for writeFusionInputs to see it. The indexes match because the snapshots were passed in this
  // order.
  codes.forEach((code, index) => (code.diff = diffs[index]))
  // The fused worktree starts from the commit where the first attempt started, and the
  // instructions name the same one.
  const baseCommit = attempts[0]!.code?.snapshot.start ?? ''
  const instructions = isCode
    ? await renderMagicPrompt('session.fusion.codeInstructions', { baseCommit, attemptCount: String(attempts.length) })
    : await renderMagicPrompt('session.fusion.instructions')
  const visible = await renderMagicPrompt('session.fusion.visible')
  const createdFrom = isCode ? await findOrigin(directory) : undefined
  runtime.assertCurrent()
  const memberIds = getMultiRunIndex().groups.get(run.key)?.memberIds ?? []
  // Looks at the current index, not at the run passed in, which may be outdated after the reads. A
  // run that is gone gives an empty list and fails as well.
  if (!finished.every(({ source }) => memberIds.includes(source.sessionId)))
    throw new RunChangedError('One of the attempts is no longer there')

  const sessionId = createSessionId()
  const { providerID, modelID, variant } = judge
  // The time in base 36 keeps a second fusion of the same run from asking for the same branch
  // name.
  const name = `${run.groupSlug}/fusion-${Date.now().toString(36)}`
  // The group id is that of the attempts, which puts this session into their run. The worktree
  // mark and the worktree request below both hang on isCode and must stay together.
  const membership: MultirunMetadata = {
    version: 1,
    sessionID: sessionId,
    group: { kind: 'id', id: run.key },
    groupSlug: run.groupSlug,
    title: run.title,
    providerID,
    modelID,
    role: 'fusion',
    ...(isCode && { hasOwnWorktree: true }),
  }
  startWork({
    place: {
      sessionId,
      directory: project?.path ?? directory,
      selectedProjectId: project?.id,
      title: [run.title, labelOfMember({ membership })].join(' · '),
      metadata: { multirun: membership },
      permissionMode: resolveCopyPermissionMode(...finished.map(({ source }) => source.sessionId)),
      ...(isCode && {
        ownWorktree: {
          requestId: createWorktreeRequestId(),
          projectId: project.id,
          from: project.path,
          wish: { mode: 'new', preferredName: name, branchName: name, worktreeName: name, startRef: baseCommit, createdFrom },
        },
      }),
    },
    choice: { providerID, modelID, variant, agent },
    prompt: {
      text: visible,
      isVerbatim: true,
      syntheticParts: writeFusionInputs(instructions, attempts).map((text) => ({ text, synthetic: true })),
    },
  })
}
