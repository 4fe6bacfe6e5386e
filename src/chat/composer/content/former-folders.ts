import { identityOfDraftKey, loadPersistedDrafts } from '../../../sessions/drafts/composer-drafts'
import { useComposerInputStore } from '../../../sessions/drafts/composer-input-store'
import { type ContentPlace, sessionContentPlace } from '../../../sessions/drafts/content-place'
import { useContextDraftsStore } from '../../../sessions/drafts/context-drafts-store'
import { useOpenCommentsStore } from '../../../sessions/drafts/open-comments-store'
import { moveContent } from './composer-content'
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
