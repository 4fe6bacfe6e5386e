import { getRuntimeKey } from '../../../runtime/endpoint'
import { draftKey, isDraftWritten } from '../../../sessions/drafts/composer-drafts'
import { type ContentPlace, findMainChat } from '../../../sessions/drafts/content-place'
import { moveDraftChoice } from '../../../sessions/drafts/draft-choice'
import { readLastDraftFolder, writeLastDraftFolder } from '../../../sessions/drafts/last-draft-target'
import { useProjectsStore } from '../../../sessions/projects/projects-store'
import { folderInWorktree, listWorktreesOf, type WorktreesByProject } from '../../../sessions/worktrees/worktree-records'
import { moveContent } from './composer-content'
import { adoptComposerText, readWrittenText, writtenText } from './composer-texts'
import { loadStoredAttachments } from './stored-attachments'

/**
 * What was half written for new sessions in a worktree that is gone goes on in the project's own folder, with the chosen agent.
 * `worktrees`: as they were with it. Answers the folders that got something.
 */
export async function gatherFromWorktree(path: string, worktrees: WorktreesByProject): Promise<string[]> {
  const reached: string[] = []
  for (const project of useProjectsStore.getState().projects) {
    const worktree = listWorktreesOf(worktrees, project.path).find((each) => each.path === path)
    if (!worktree) continue
    const folder = folderInWorktree(worktree)
    const [from, to] = [placeOfNewSession(folder), placeOfNewSession(project.path)]
    await loadStoredAttachments(from.identity)
    // What is on screen goes along with its draft.
    if (draftKey(findMainChat().identity) !== draftKey(from.identity)) {
      if (isDraftWritten(from.identity)) reached.push(project.path)
      moveDraftChoice(from.identity, to.identity)
      moveContent(from, to)
      if (readLastDraftFolder(project.id) === folder) writeLastDraftFolder(project.id, project.path)
    }
    // Another window may have been faster. What else it writes for the project is its own.
    if (writtenText(readWrittenText(from.identity))) adoptComposerText(to.identity)
  }
  return reached
}

function placeOfNewSession(directory: string): ContentPlace {
  const runtimeKey = getRuntimeKey()
  return { identity: { runtimeKey, directory, sessionId: null }, contextTarget: { runtimeKey, directory, sessionKey: 'draft' } }
}
