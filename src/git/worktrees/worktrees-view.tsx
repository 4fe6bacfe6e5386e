/*
 * Shows the page with a project's worktrees, from which new ones are begun and old ones deleted.
 * The UI store holds the id of the project, and the page closes when that id is set to null.
 * WorktreesView finds the project and handles the keys, WorktreeList shows loading, failure,
 * emptiness or the rows, and each WorktreeRow joins the recorded status with the mark of a running
 * removal. Creation and deletion themselves happen in dialogs elsewhere; the rows only gather what
 * the removal needs.
 */
import { useEffect, useLayoutEffect, useRef, type KeyboardEvent } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { formatPathForDisplay, isPathWithin, normalizePath } from '../../lib/paths'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { listKnownSessions } from '../../sessions/lists/session-queries'
import { isArchived } from '../../sessions/lists/session-lists'
import { resolveSessionDirectory } from '../../sessions/lists/session-records'
import { projectDisplayName, type ProjectRecord } from '../../sessions/projects/project-records'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import type { WorktreeRecord } from '../../sessions/worktrees/worktree-records'
import { useUIStore } from '../../shell/ui-store'
import { listDescendants } from '../../sidebar/rows/descendants'
import { recoverFocus } from '../../sidebar/rows/row-focus'
import { Button } from '../../ui/button'
import { IconButton } from '../../ui/icon-button'
import { Icon } from '../../ui/icons/icon'
import { isImeComposing } from '../../ui/ime-composing'
import { Spinner } from '../../ui/spinner'
import { refreshGitState } from '../read-branch'
import { useGitStore } from '../git-store'
import { useWorktreeRemoving } from '../worktree-removals'
import { useProjectWorktrees } from './use-project-worktrees'

/**
 * Reads the store at the time of the call, so it serves event handlers and effects alike.
 */
const leave = () => useUIStore.getState().setWorktreesPageProjectId(null)

/** Has the focus when the row that held it is gone. */
const findNewWorktreeButton = () => document.querySelector<HTMLElement>('[data-new-worktree]')

/** The worktrees of a project, in the place of the chat. */
export function WorktreesView() {
  const { t } = useI18n()
  const projectId = useUIStore((state) => state.worktreesPageProjectId)
  const project = useProjectsStore((state) => state.projects.find(({ id }) => id === projectId))
  const home = useDirectoryStore((state) => state.homeDirectory)
  // The project can vanish from the store while its page is open. The id is then cleared too, in
  // an effect, because a store must not be changed during rendering.
  useEffect(() => {
    if (!project) leave()
  }, [project])
  if (!project) return null

  const create = () => {
    // The dialog is opened without being told a project, so this one is made the active project
    // first.
    useProjectsStore.getState().setActiveProjectIdOnly(project.id)
    useUIStore.getState().setNewWorktreeDialogOpen(true)
  }
  const handleKey = (event: KeyboardEvent<HTMLElement>) => {
    // Escape leaves the page only if nothing inside has used it already and no input method is
    // composing text, where the key belongs to the composition.
    if (event.key !== 'Escape' || event.defaultPrevented || isImeComposing(event)) return
    event.preventDefault()
    leave()
  }
  const title = t('worktree.page.title', { project: project.label ?? projectDisplayName(project.path, home) })
  return (
    <section aria-label={title} className="flex min-h-0 grow flex-col" onKeyDown={handleKey}>
      <div className="mx-auto flex min-h-0 w-full max-w-3xl grow flex-col px-2">
        <div className="flex h-11 shrink-0 items-center gap-2 px-2">
          <IconButton
            icon="arrow-left"
            iconClassName="rtl:-scale-x-100"
            label={t('worktree.page.close')}
            className="pointer-coarse:size-10"
            autoFocus
            onClick={leave}
          />
          <h1 className="min-w-0 truncate text-ui-header font-semibold">{title}</h1>
        </div>
        <WorktreeList key={project.id} project={project} onCreate={create} />
      </div>
    </section>
  )
}

/**
 * A failure does not hide worktrees that are already known: the alert stands above them.
 * `worktrees` is null until there is a list, which keeps loading apart from a project that has
 * none. The parent's key starts all this anew for another project.
 */
function WorktreeList({ project, onCreate }: { project: ProjectRecord; onCreate(): void }) {
  const { t } = useI18n()
  const { worktrees, failure, retry } = useProjectWorktrees(project.path)
  // Only a known `false` counts as no repository. Before the state of the directory has been read,
  // the lookup gives undefined and the list is shown as usual.
  const isRepository = useGitStore((state) => state.directories.get(normalizePath(project.path))?.isGitRepo !== false)
  useEffect(() => void refreshGitState(project.path), [project.path])
  if (!isRepository) return <p className="py-12 text-center text-muted-foreground">{t('worktree.page.gitOnly')}</p>
  return (
    <div className="min-h-0 grow overflow-y-auto px-2 pb-[calc(1rem+var(--mv-safe-area-bottom,0px))]">
      <Button data-new-worktree variant="outline" className="mt-1 mb-3" onClick={onCreate}>
        <Icon name="node-tree" />
        {t('session.newWorktree.title')}
      </Button>
      {failure !== null && (
        <div role="alert" className="mb-3 flex items-center gap-3 rounded-lg border px-3 py-2">
          <div className="min-w-0 flex-1">
            <p className="font-medium">{t('worktree.page.failed')}</p>
            <p className="text-meta wrap-anywhere text-muted-foreground">{failure}</p>
          </div>
          <Button variant="outline" size="sm" onClick={retry}>{t('session.newWorktree.actions.retry')}</Button>
        </div>
      )}
      {worktrees === null && failure === null && (
        <p role="status" className="flex items-center gap-2 py-3 text-muted-foreground"><Spinner />{t('worktree.page.loading')}</p>
      )}
      {worktrees?.length === 0 && failure === null && <p className="max-w-prose py-3 text-muted-foreground">{t('worktree.page.empty')}</p>}
      {worktrees && worktrees.length > 0 && (
        <ul className="divide-y divide-border overflow-clip rounded-lg border">
          {worktrees.map((worktree) => <WorktreeRow key={worktree.path} worktree={worktree} />)}
        </ul>
      )}
    </div>
  )
}

function WorktreeRow({ worktree }: { worktree: WorktreeRecord }) {
  const { t } = useI18n()
  const home = useDirectoryStore((state) => state.homeDirectory)
  const isRemoving = useWorktreeRemoving(worktree.path)
  const { label, branch, path, worktreeStatus } = worktree
  // A removal under way outranks the recorded status: a `ready` worktree shows as `removing` at
  // once, and as `ready` again if the mark is cleared and the record is still there.
  const state = isRemoving ? 'removing' : worktreeStatus
  const rowRef = useRef<HTMLLIElement>(null)
  // Has to be a layout effect: its cleanup runs before the row leaves the document, while the
  // focus can still be found in it. A plain effect would clean up too late, when the browser has
  // already dropped the focus. The element is kept in a variable, as the ref may be empty by then.
  useLayoutEffect(() => {
    const row = rowRef.current
    return () => {
      if (row?.contains(document.activeElement)) recoverFocus(findNewWorktreeButton)
    }
  }, [])
  // Decides only between spinner and icon. The delete button looks at `isRemoving` alone, so a
  // worktree that is still pending can be deleted.
  const isBusy = state === 'removing' || state === 'pending'
  // The dialog's code is loaded on demand, and the sessions are listed after that, so they are as
  // current as they can be when the question is put.
  const remove = async () => {
    const { requestWorktreeRemoval } = await import('../../sidebar/dialogs/worktree-removal')
    await requestWorktreeRemoval({ worktree, sessions: listSessionsIn(path) }, { skipIfSafe: false })
  }
  return (
    <li ref={rowRef} className="group/worktree flex min-h-12 items-center gap-3 py-1.5 ps-3 pe-2 hover:bg-hover">
      {isBusy ? <Spinner /> : <Icon name={state === 'ready' ? 'git-branch' : 'alert'} className={state === 'ready' ? 'text-muted-foreground' : 'text-warning'} />}
      <div className="min-w-0 flex-1">
        <p className="flex min-w-0 gap-2">
          <bdi className="truncate font-medium">{label || branch || t('worktree.page.detachedHead')}</bdi>
          {state !== 'ready' && <span className="shrink-0 text-muted-foreground">{t(`worktree.page.${state}`)}</span>}
        </p>
        <p dir="ltr" title={path} className="truncate text-start font-mono text-meta text-muted-foreground">{formatPathForDisplay(path, home)}</p>
      </div>
      {/* Not disabled meanwhile: that would drop the focus. */}
      <IconButton
        icon="delete-bin"
        label={t('sessions.sidebar.group.actions.deleteWorktree')}
        aria-label={t('worktree.page.deleteAria', { name: branch || label || path })}
        aria-disabled={isRemoving || undefined}
        className="opacity-0 group-hover/worktree:opacity-100 focus-visible:opacity-100 pointer-coarse:size-10 pointer-coarse:opacity-100"
        onClick={() => !isRemoving && void remove()}
      />
    </li>
  )
}

/** With all that worked for them, wherever that was. */
function listSessionsIn(path: string) {
  // A session belongs here if it is recorded as attached to the worktree or if its directory lies
  // within it, such as `/trees/a/src` for `/trees/a`. The first test compares strings, so `path`
  // must already be normalized. Archived sessions are left out before the descendants of the
  // others are added.
  const { worktreeMetadata } = useSessionUiStore.getState()
  const sessions = listKnownSessions().filter((session) => {
    const isAttached = normalizePath(worktreeMetadata.get(session.id)?.path) === path
    return !isArchived(session) && (isAttached || isPathWithin(resolveSessionDirectory(session) ?? '', path))
  })
  return [...sessions, ...listDescendants(sessions.map(({ id }) => id))]
}
