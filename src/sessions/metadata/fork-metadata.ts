/*
 * Prepares the metadata that a fork has taken over from its source. cleanForkMetadata is a pure
 * step that drops links and pauses an active goal; finishForkGoal first tries to copy a file-kept
 * objective, then applies that step through a patch. Server access comes in as operations, and a
 * failed copy does not stop the cleaning.
 */
import { isRecord } from '../../lib/is-record'
import type { SessionRecord } from '../../runtime/opencode/records'
import { readMorvalenMetadata, withMorvalenMetadata } from '../../sync/morvalen-metadata'
import { readSessionGoal } from './session-goal'

type Metadata = Record<string, unknown>

/**
 * A fork begins with a copy of its parent's metadata. It has neither the parent's side conversation nor its review, and
 * must not work towards the parent's goal by itself. Answers the metadata itself when there is nothing to clean.
 */
export function cleanForkMetadata(metadata: Metadata): Metadata {
  if (!isRecord(metadata.morvalen)) return metadata
  const own = readMorvalenMetadata({ metadata })
  const isSide = own.kind === 'btw'
  // The kind and the original session go only for side conversations, and the kind also for
  // scheduled runs; a review keeps both. Filtering by the keys present lets an empty list mean
  // that nothing needs to change.
  const dropped = [
    'btwSessionID',
    'reviewSessionID',
    'taskId',
    ...(isSide ? ['originalSessionID', 'btwBoundaryMessageID'] : []),
    ...(isSide || own.kind === 'scheduled' ? ['kind'] : []),
  ].filter((key) => key in own)
  const isGoalActive = own.goal?.status === 'active'
  if (dropped.length === 0 && !isGoalActive) return metadata
  // Undefined marks a key for removal, and keys not named here are kept.
  return withMorvalenMetadata(metadata, {
    ...Object.fromEntries(dropped.map((key) => [key, undefined])),
    ...(own.goal && isGoalActive && { goal: { ...own.goal, status: 'paused', statusReason: 'paused in fork' } }),
  })
}

/**
 * writeObjective answers false when the text was not kept; the objective then has to live in the
 * metadata.
 */
export type ForkGoalOperations = {
  readObjective(sessionId: string): Promise<string | null>
  readGoalId(sessionId: string): Promise<string | null>
  writeObjective(sessionId: string, objective: string): Promise<boolean>
  patchMetadata(sessionId: string, update: (metadata: Metadata) => Metadata): Promise<unknown>
}

/** Gives a fork its own copy of the goal's objective, and cleans its metadata. Never rejects. */
export async function finishForkGoal(sourceSessionId: string, fork: SessionRecord, operations: ForkGoalOperations): Promise<void> {
  const goal = readSessionGoal(fork)
  // Set only when the write was answered with false. After a null objective, a changed goal or an
  // error it stays null, and the goal's objective fields are left as they are.
  let inline: string | null = null
  if (goal?.objectiveFile) {
    try {
      const objective = await operations.readObjective(sourceSessionId)
      if (objective === null) console.warn('[fork] source goal objective unavailable; fork keeps the inline fallback')
      else if ((await operations.readGoalId(fork.id)) !== goal.id) {
        console.warn('[fork] fork goal changed before the objective copy; skipping it')
      } else if (!(await operations.writeObjective(fork.id, objective))) inline = objective
    } catch (error) {
      console.warn('[fork] failed to copy the goal objective to the fork', error)
    }
  }
  const metadata = fork.metadata ?? {}
  // Relies on cleanForkMetadata returning its argument when nothing changes, which spares a
  // needless patch.
  if (inline === null && cleanForkMetadata(metadata) === metadata) return
  try {
    // Works on the metadata handed to the callback, not on the `fork` record, which may be older
    // by now. The goal id is therefore compared again, so the inline text cannot land in another
    // goal.
    await operations.patchMetadata(fork.id, (current) => {
      const cleaned = cleanForkMetadata(current)
      const held = readMorvalenMetadata({ metadata: cleaned }).goal
      if (inline === null || !held || held.id !== goal?.id) return cleaned
      return withMorvalenMetadata(cleaned, { goal: { ...held, objective: inline, objectiveFile: false } })
    })
  } catch (error) {
    console.warn('[fork] failed to update the fork metadata', error)
  }
}
