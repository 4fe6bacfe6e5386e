import { setCurrentSession } from '../../sessions/current-session'
import { openNewSessionDraft } from '../../sessions/drafts/session-draft'
import { useProjectsStore } from '../../sessions/projects/projects-store'

/** What a small window was opened for, as its address says. */
export type AskedChat = { mode: 'session' | 'draft'; sessionId: string | null; directory: string | null; projectId: string | null }

export function readAskedChat(search: string): AskedChat {
  const query = new URLSearchParams(search)
  const read = (name: string) => query.get(name)?.trim() || null
  return {
    mode: query.get('mode') === 'session' ? 'session' : 'draft',
    sessionId: read('sessionId'),
    directory: read('directory'),
    projectId: read('projectId'),
  }
}

/** Before anything is drawn: what the main window showed last is nothing to this one. */
export function showAskedChat({ mode, sessionId, directory, projectId }: AskedChat): void {
  if (mode === 'session' && sessionId) return setCurrentSession(sessionId, directory)
  const folder = directory ?? useProjectsStore.getState().projects.find(({ id }) => id === projectId)?.path
  openNewSessionDraft(
    folder ? { target: 'project', directoryOverride: folder, preserveDirectoryOverride: directory !== null } : { target: 'chat' },
  )
}
