import { getRuntimeKey } from '../../../runtime/endpoint'
import { draftKey, identityOfDraftKey, isDraftWritten, loadPersistedDrafts } from '../../../sessions/drafts/composer-drafts'
import { useComposerInputStore } from '../../../sessions/drafts/composer-input-store'
import { type ContentPlace, findMainChat, sessionContentPlace } from '../../../sessions/drafts/content-place'
import { useContextDraftsStore } from '../../../sessions/drafts/context-drafts-store'
import { moveDraftChoice } from '../../../sessions/drafts/draft-choice'
import { readLastDraftFolder, writeLastDraftFolder } from '../../../sessions/drafts/last-draft-target'
import { useOpenCommentsStore } from '../../../sessions/drafts/open-comments-store'
import { useProjectsStore } from '../../../sessions/projects/projects-store'
import { folderInWorktree, listWorktreesOf, type WorktreesByProject } from '../../../sessions/worktrees/worktree-records'
import { moveContent } from './composer-content'
import { adoptComposerText, readWrittenText, writtenText } from './composer-texts'
import { loadStoredAttachments } from './stored-attachments'

/** Drafts are kept by folder, and a session can be moved to another one while its composer isn't on screen. */
export async function gatherFromFormerFolders(place: ContentPlace, isShown = () => true): Promise<void> {
  const { runtimeKey, directory, sessionId } = place.identity
  if (!sessionId) return
  const keys = new Set([
    ...Object.keys(loadPersistedDrafts().drafts),
    ...useComposerInputStore.getState().attachments.keys(),
    // For a session both kinds of keys are the same.
    ...Object.keys(useContextDraftsStore.getState().drafts),
    ...Object.keys(useOpenCommentsStore.getState().comments),
  ])
  for (const former of [...keys].filter((key) => key.includes(sessionId)).map(identityOfDraftKey)) {
    if (former.runtimeKey !== runtimeKey || former.sessionId !== sessionId || former.directory === directory) continue
    await loadStoredAttachments(former)
    if (isShown()) moveContent(sessionContentPlace({ ...former, sessionId }), place)
  }
}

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
