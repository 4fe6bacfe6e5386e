import { startWork } from '../../chat/outbox/start-work'
import { spaceIdOfDirectory } from '../../contract/space-folders'
import type { GoalWish } from '../../chat/sending/send-types'
import { generateWorktreeName } from '../../git/worktrees/worktree-names'
import { noteAttention, openSessionFor } from '../../sessions/attention'
import { chatsProjectId } from '../../sessions/directories/chat-directories'
import type { ScopeProject } from '../../sessions/directories/session-scope'
import type { OwnWorktree } from '../../sessions/worktrees/own-worktree'
import { createWorktreeRequestId } from '../../sessions/worktrees/pending-worktree-requests'
import type { SessionChoice } from '../../kit/pickers/session-choice-rows'
import { wrapSystemNote } from '../../lib/prompt/agent-notes'

/** Where an agent begins that is sent off beside a chat of this folder: beside one of an isolated space it begins there. */
export function placeOfWork(project: ScopeProject, directory: string): ScopeProject {
  return spaceIdOfDirectory(directory) === null ? project : { ...project, path: directory }
}

export type AgentWork = {
  project: ScopeProject
  choice: SessionChoice
  isInWorktree: boolean
  /** Of the session; without it, OpenCode finds one. */
  title?: string
  /** What shows in the transcript. */
  prompt: string
  /** What the agent is told beside it. */
  instructions: string
  /** The session works until it is reached. */
  goal?: GoalWish
  /** What the user is told once the agent has begun. */
  notice: string
}

/**
 * Has an agent begin in a session of its own, and shows it to whoever has not gone on meanwhile. Answers the session; null when there
 * is none: the prompt waits in a composer then, and the user knows.
 */
export async function startAgentWork({
  project,
  choice,
  isInWorktree,
  title,
  prompt,
  instructions,
  goal,
  notice,
}: AgentWork): Promise<string | null> {
  const attention = noteAttention()
  const { providerID, modelID, variant, agent } = choice
  const { sessionId, placed } = startWork({
    place: {
      title,
      ...(project.id === chatsProjectId
        ? { target: 'chat', directory: chatsProjectId }
        : { directory: project.path, selectedProjectId: project.id }),
      ...(isInWorktree && { ownWorktree: wishForWorktree(project) }),
    },
    choice: { providerID, modelID, agent: agent || undefined, variant: variant || undefined },
    prompt: { text: prompt, isVerbatim: true, goal, syntheticParts: [{ text: wrapSystemNote(instructions), synthetic: true }] },
  })
  const directory = await placed
  if (directory === null) return null
  openSessionFor(attention, { id: sessionId, directory }, notice)
  return sessionId
}

function wishForWorktree({ id, path }: ScopeProject): OwnWorktree {
  const name = generateWorktreeName()
  const wish = { mode: 'new' as const, preferredName: name, branchName: name, worktreeName: name }
  return { requestId: createWorktreeRequestId(), projectId: id, from: path, wish }
}
