import { useEffect, useState } from 'react'
import { useWorktreeBootstrapPending } from '../../sessions/worktrees/worktree-bootstrap'
import { useI18n } from '../../i18n/i18n-provider'
import { normalizePath, pathBaseName } from '../../lib/paths'
import { followMissingFolder } from '../../runtime/opencode/directory-availability'
import { findSessionProjectRoot } from '../../sessions/directories/session-project'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { returnFromArchive } from '../../sessions/operations/return-from-archive'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import type { StripProps } from '../../shell/chat/session-strips'
import { useGlobalSyncState } from '../../sync/global-sync-state'
import { toast } from '../../ui/toast'
import { StripButton, useStripAction } from '../../kit/panels/strip-parts'
import { StripRow } from '../../kit/panels/strip-row'

/** Nothing can be done in a folder that is gone, such as a removed worktree: says so before a message fails there. */
export function MissingFolderStrip({ sessionId, directory }: StripProps) {
  const isSettingUp = useWorktreeBootstrapPending(directory)
  return directory && !isSettingUp && <FolderState sessionId={sessionId} directory={directory} />
}

function FolderState(props: { sessionId: string; directory: string }) {
  const isMissing = useFolderMissing(props.directory)
  // The session tells which project it belongs to, and may come later than this news.
  const isListed = useGlobalSessions(({ entityById }) => entityById.has(props.sessionId))
  return isMissing && isListed && <MissingFolder {...props} />
}

function MissingFolder({ sessionId, directory }: { sessionId: string; directory: string }) {
  const { t } = useI18n()
  const session = useGlobalSessions(({ entityById }) => entityById.get(sessionId))
  // Which project it belongs to is known once both lists of projects are there.
  useProjectsStore(({ projects }) => projects)
  useGlobalSyncState(({ projects }) => projects)
  const projectRoot = normalizePath((session && findSessionProjectRoot(session)) ?? directory)
  const isProjectMissing = useFolderMissing(projectRoot)
  const [isBusy, run] = useStripAction(() => toast.error(t('sessions.sidebar.session.restore.relocateFailed')))
  const moveToProject = async () => {
    if (session?.time.archived) {
      // What comes back from the archive moves by itself.
      const { failedIds } = await returnFromArchive(session)
      if (failedIds.length > 0) throw new Error('The session stays in the archive')
      return
    }
    const { relocateRestoredSessionWithNotice } = await import('../../sessions/operations/relocate-restored-session')
    if ((await relocateRestoredSessionWithNotice(sessionId)) === 'kept') throw new Error('The session has no project to go to')
  }
  return (
    <StripRow role="status" icon="error-warning" className="text-warning">
      {isProjectMissing ? (
        <span className="grow py-1.5" title={projectRoot}>
          {t('chat.missingFolder.project', { folder: pathBaseName(projectRoot) })}
        </span>
      ) : (
        <>
          <span className="grow truncate" title={directory}>
            {t('chat.missingFolder.text', { folder: nameInCheckout(directory, session?.subpath) })}
          </span>
          <StripButton disabled={isBusy} onClick={() => run(moveToProject)}>
            {t('chat.missingFolder.move')}
          </StripButton>
        </>
      )}
    </StripRow>
  )
}

/** With the name of its checkout: a project that is a folder of a repository is called the same in every worktree. */
function nameInCheckout(directory: string, subpath = ''): string {
  const depth = normalizePath(subpath).split('/').filter(Boolean).length
  return normalizePath(directory)
    .split('/')
    .slice(-1 - depth)
    .join('/')
}

function useFolderMissing(directory: string): boolean {
  const worktrees = useSessionUiStore((state) => state.availableWorktreesByProject)
  const [missing, setMissing] = useState<string | null>(null)
  useEffect(() => {
    return followMissingFolder(directory, (isMissing) => setMissing(isMissing ? directory : null))
  }, [directory, worktrees])
  return missing === directory
}
