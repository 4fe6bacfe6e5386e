/*
 * Shows the worktrees of the project whose id is in the UI store, and closes itself when that
 * project can't be found. The outer view finds the project and frames the page, the list chooses
 * between loading, failure, empty and rows, and each row shows one worktree with its state and a
 * delete button. Creating and removing are handed on to dialogs; the rows follow what the stores
 * and hooks report afterwards.
 */
import { useEffect, useLayoutEffect, useRef } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { formatPathForDisplay, normalizePath } from '../../lib/paths'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { projectName, type ProjectRecord } from '../../sessions/projects/project-records'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import type { WorktreeRecord } from '../../sessions/worktrees/worktree-records'
import { useUIStore } from '../../shell/ui-store'
import { recoverFocus } from '../../ui/row-focus'
import { Button } from '../../ui/button'
import { FullPage } from '../../ui/full-page'
import { IconButton } from '../../ui/icon-button'
import { Icon } from '../../ui/icons/icon'
import { LoadFailure } from '../../ui/load-failure'
import { Placeholder } from '../../ui/placeholder'
import { Spinner } from '../../ui/spinner'
import { useGitStore } from '../../git/state/git-store'
import { refreshGitState } from '../../git/state/read-branch'
import { useProjectWorktrees } from '../../git/worktrees/use-project-worktrees'
import { useWorktreeRemoving } from '../../git/worktrees/worktree-removals'
import { useWorktreeBootstrapPending } from '../../sessions/worktrees/worktree-bootstrap'

/**
 * Clearing the id is what closes the page. It goes through `getState`, so it also works outside of
 * rendering.
 */
const leave = () => useUIStore.getState().setWorktreesPageProjectId(null)

/** Has the focus when the row that held it is gone. */
const findNewWorktreeButton = () => document.querySelector<HTMLElement>('[data-new-worktree]')

/** The worktrees of a project, in the place of the chat. */
export function WorktreesView() {
  const { t } = useI18n()
  const projectId = useUIStore((state) => state.worktreesPageProjectId)
  // Undefined both for a null id and for a project that has been removed; either way the page is
  // left.
  const project = useProjectsStore((state) => state.projects.find(({ id }) => id === projectId))
  const home = useDirectoryStore((state) => state.homeDirectory)
  // Leaving writes to a store, which must not happen while rendering, so it waits for the effect
  // while the render gives null.
  useEffect(() => {
    if (!project) leave()
  }, [project])
  if (!project) return null

  const create = () => {
    // The call that opens the dialog names no project, so this one is made active first.
    useProjectsStore.getState().setActiveProjectIdOnly(project.id)
    useUIStore.getState().setNewWorktreeDialogOpen(true)
  }
  const title = t('worktree.page.title', { project: projectName(project, home) })
  return (
    <FullPage title={title} backLabel={t('worktree.page.close')} isFocused onLeave={leave}>
      <WorktreeList key={project.id} project={project} onCreate={create} />
    </FullPage>
  )
}

/**
 * Mounted afresh for each project through its key, so no state passes from one project to the
 * next.
 */
function WorktreeList({ project, onCreate }: { project: ProjectRecord; onCreate(): void }) {
  const { t } = useI18n()
  const { worktrees, failure, retry } = useProjectWorktrees(project.path)
  // A folder whose git state isn't known yet counts as a repository, so the notice doesn't flash
  // up before the refresh below has answered.
  const isRepository = useGitStore((state) => state.directories.get(normalizePath(project.path))?.isGitRepo !== false)
  // `void` drops the result, as React would take a returned value for the cleanup.
  useEffect(() => void refreshGitState(project.path), [project.path])
  if (!isRepository)
    return (
      <Placeholder icon="git-branch" title={t('gitView.empty.notGitRepository')}>
        {t('worktree.page.gitOnly')}
      </Placeholder>
    )
  // A failure can stand above rows that are already known, but it replaces the loading and empty
  // notices: an empty list with a failure shows the failure alone.
  return (
    <div className="min-h-0 grow overflow-y-auto px-page pb-[calc(1rem+var(--mv-safe-area-bottom,0px))]">
      <Button data-new-worktree variant="outline" className="mt-1 mb-3" onClick={onCreate}>
        <Icon name="node-tree" />
        {t('session.newWorktree.title')}
      </Button>
      {failure !== null && (
        <LoadFailure className="h-auto" title={t('worktree.page.failed')} onTryAgain={retry}>
          {failure}
        </LoadFailure>
      )}
      {worktrees === null && failure === null && (
        <Placeholder isBusy className="h-auto">
          {t('worktree.page.loading')}
        </Placeholder>
      )}
      {worktrees?.length === 0 && failure === null && (
        <Placeholder icon="node-tree" className="h-auto" title={t('worktree.page.emptyTitle')}>
          {t('worktree.page.empty')}
        </Placeholder>
      )}
      {worktrees && worktrees.length > 0 && (
        <>
          <p className="mb-3 text-muted-foreground">{t('worktree.page.empty')}</p>
          <ul className="divide-y divide-border overflow-clip rounded-lg border">
            {worktrees.map((worktree) => (
              <WorktreeRow key={worktree.path} worktree={worktree} />
            ))}
          </ul>
        </>
      )}
    </div>
  )
}

function WorktreeRow({ worktree }: { worktree: WorktreeRecord }) {
  const { t } = useI18n()
  const home = useDirectoryStore((state) => state.homeDirectory)
  const isRemoving = useWorktreeRemoving(worktree.path)
  const { label, branch, path, worktreeStatus } = worktree
  const isBeingSetUp = useWorktreeBootstrapPending(path) || worktree.isBeingSetUp
  // Removal outranks setting up, and both outrank the recorded status: a worktree removed while it
  // is still being set up reads as `removing`.
  const state = isRemoving ? 'removing' : isBeingSetUp ? 'pending' : worktreeStatus
  const rowRef = useRef<HTMLLIElement>(null)
  // The cleanup of a layout effect runs while the row is still in the document, so it can see
  // whether the focus is inside. That of a plain effect could come too late, with the focus
  // already lost.
  useLayoutEffect(() => {
    const row = rowRef.current
    return () => {
      if (row?.contains(document.activeElement)) recoverFocus(findNewWorktreeButton)
    }
  }, [])
  // Busy rows show a spinner. Of the others, any state but `ready` gets the warning icon, and its
  // name is written beside the label.
  const isBusy = state === 'removing' || state === 'pending'
  // The dialog's code is loaded on the first click. Nothing is set here: `isRemoving` comes from
  // the hook once a removal is under way.
  const remove = async () => {
    const { requestWorktreeRemoval } = await import('../dialogs/worktree-removal')
    await requestWorktreeRemoval(worktree)
  }
  // `aria-disabled` doesn't stop clicks, so the delete button's handler checks `isRemoving`
  // itself. A worktree that is still being set up can be deleted.
  return (
    <li ref={rowRef} className="group/worktree flex min-h-12 items-center gap-3 py-1.5 ps-3 pe-2 hover:bg-hover">
      {isBusy ? (
        <Spinner />
      ) : (
        <Icon name={state === 'ready' ? 'git-branch' : 'alert'} className={state === 'ready' ? 'text-muted-foreground' : 'text-warning'} />
      )}
      <div className="min-w-0 flex-1">
        <p className="flex min-w-0 gap-2">
          <bdi className="min-w-0 font-medium wrap-anywhere">{label || branch || t('worktree.page.detachedHead')}</bdi>
          {state !== 'ready' && <span className="shrink-0 text-muted-foreground">{t(`worktree.page.${state}`)}</span>}
        </p>
        <bdi dir="ltr" title={path} className="block font-mono text-meta break-all text-muted-foreground">
          {formatPathForDisplay(path, home)}
        </bdi>
      </div>
      {/* Not disabled meanwhile: that would drop the focus. */}
      <IconButton
        icon="delete-bin"
        label={t('sessions.sidebar.group.actions.deleteWorktree')}
        aria-label={t('worktree.page.deleteAria', { name: branch || label || path })}
        aria-disabled={isRemoving || undefined}
        className="opacity-0 group-hover/worktree:opacity-100 focus-visible:opacity-100 pointer-coarse:size-touch pointer-coarse:opacity-100"
        onClick={() => !isRemoving && void remove()}
      />
    </li>
  )
}
