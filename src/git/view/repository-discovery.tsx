/*
 * Finds the repositories inside a folder that has none of its own, and lets somebody choose among
 * them or start a new one. RepositoryDiscovery begins the search, which puts its result into a
 * store, and renders its children for the repository shown. RepositorySelect reads the same store
 * and changes the choice there, so both follow it without passing anything between them. If the
 * search finds nothing, the empty state offers to initialize the folder, as long as that folder
 * isn't too wide.
 */
import { useCallback, useEffect, useState, type ReactNode } from 'react'
import { gitSuccessSchema } from '../../contract/git'
import { useI18n } from '../../i18n/i18n-provider'
import { isPathWithin, normalizePath, relativePath } from '../../lib/paths'
import { opencodeClient } from '../../runtime/opencode/client'
import { explainFailure } from '../../sessions/describe-failure'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import { LoadFailure } from '../../ui/load-failure'
import { PanelToolbar } from '../../ui/panel-toolbar'
import { Placeholder } from '../../ui/placeholder'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from '../../ui/popups/dropdown-menu'
import { Spinner } from '../../ui/spinner'
import { toast } from '../../ui/toast'
import { changeRepository } from '../api/change-repository'
import { commitAs } from '../identities/commit-as'
import { useProjectIdentity } from '../identities/project-identity'
import { untilRefreshed } from '../state/git-state'
import { useGitStore } from '../state/git-store'
import {
  chooseNestedRepository,
  findNestedRepositories,
  useNestedRepositoriesStore,
  useShownRepository,
} from '../state/nested-repositories'
import { UnreadableRepository } from './unreadable-repository'

type RepositoryDiscoveryProps = {
  directory: string
  /** Nobody looks through folders for a panel that is hidden. */
  visible: boolean
  /**
   * Called only once a search has found at least one repository, with the path of the one to show.
   */
  children(repository: string): ReactNode
}

/** For a folder without a repository: one of those inside it, or else a way to start one. */
export function RepositoryDiscovery({ directory: path, visible, children }: RepositoryDiscoveryProps) {
  const { t } = useI18n()
  const directory = normalizePath(path)
  // Undefined means that no result is there yet, an empty array that the search found nothing. The
  // returns below depend on this difference. The store is keyed by normalized paths, hence the
  // line above.
  const repositories = useNestedRepositoriesStore(({ found }) => found.get(directory))
  const shown = useShownRepository(directory)
  const [failure, setFailure] = useState<string | null>(null)
  // Both outcomes are handled, so the promise doesn't reject, and the effect can ignore it. A
  // success also clears the failure of an earlier try.
  const discover = useCallback(() => {
    return findNestedRepositories(directory).then(
      () => setFailure(null),
      (error: unknown) => setFailure(explainFailure(error)),
    )
  }, [directory])
  // Searches again each time the panel becomes visible or the folder changes. Results that are
  // already known stay on screen meanwhile.
  useEffect(() => {
    if (visible) void discover()
  }, [visible, discover])

  // A failure takes over the panel only while no result is known. If a later search fails, the
  // earlier list stays usable.
  if (!repositories && failure !== null) {
    return (
      <LoadFailure title={t('gitView.empty.discoverFailed')} onTryAgain={discover}>
        {failure}
      </LoadFailure>
    )
  }
  if (!repositories) return <Placeholder isBusy>{t('gitView.empty.discoveringRepositories')}</Placeholder>
  if (repositories.length === 0) return <RepositoryDiscoveryEmptyState directory={directory} />
  return (
    <div className="flex h-full min-h-0 flex-col">
      <RepositorySelect directory={directory} />
      <div className="min-h-0 flex-1">{children(shown)}</div>
    </div>
  )
}

/** Which of the repositories in a folder its views are about. Draws nothing where the folder has its own. */
export function RepositorySelect({ directory: path }: { directory: string }) {
  const { t } = useI18n()
  const directory = normalizePath(path)
  const repositories = useNestedRepositoriesStore(({ found }) => found.get(directory))
  const shown = useShownRepository(directory)
  // Before a search has a result there is nothing to choose from, and a shown repository equal to
  // the folder means that the folder itself is meant.
  if (!repositories || shown === directory) return null
  const nameOf = (repository: string) => relativePath(repository, directory)
  return (
    <PanelToolbar>
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <Button
            variant="ghost"
            size="sm"
            aria-label={t('common.labelled', { label: t('gitView.header.repository'), value: nameOf(shown) })}
            className="min-w-0 px-2 text-foreground"
          >
            <Icon name="git-repository" />
            <bdi className="truncate">{nameOf(shown)}</bdi>
            <Icon name="arrow-down-s" className="text-muted-foreground" />
          </Button>
        </DropdownMenuTrigger>
        <DropdownMenuContent>
          <DropdownMenuRadioGroup value={shown} onValueChange={(repository: string) => chooseNestedRepository(directory, repository)}>
            {repositories.map((repository) => (
              <DropdownMenuRadioItem key={repository} value={repository} closeOnClick>
                <bdi className="truncate">{nameOf(repository)}</bdi>
              </DropdownMenuRadioItem>
            ))}
          </DropdownMenuRadioGroup>
        </DropdownMenuContent>
      </DropdownMenu>
    </PanelToolbar>
  )
}

function RepositoryDiscoveryEmptyState({ directory }: { directory: string }) {
  const { t } = useI18n()
  // The folder may have no entry in the store, and the empty object lets both values be undefined
  // then.
  const { isBare, statusError } = useGitStore(({ directories }) => directories.get(directory)) ?? {}
  // All that somebody has would become one repository.
  const isTooWide = useDirectoryStore(({ homeDirectory }) => isPathWithin(homeDirectory, directory))
  // A bare repository with an error isn't offered initialization, since a repository is already
  // there; the error is shown in its place.
  if (isBare && statusError) return <UnreadableRepository directory={directory} failure={statusError} />
  // With the home directory at /home/me, the folder /home is too wide and gets the text without a
  // button, while /home/me/work gets both.
  return (
    <Placeholder
      icon="git-branch"
      title={t('gitView.empty.notGitRepository')}
      action={!isTooWide && <InitializeGitButton directory={directory} />}
    >
      {t('gitView.empty.notGitRepositoryDescription')}
    </Placeholder>
  )
}

function InitializeGitButton({ directory }: { directory: string }) {
  const { t } = useI18n()
  const [isBusy, setBusy] = useState(false)
  const { identity } = useProjectIdentity([])
  // The order matters: the repository must exist before an identity can be set in it, and the
  // store must be refreshed before it can tell whether a repository is there.
  const initialize = async () => {
    setBusy(true)
    try {
      await changeRepository('init', gitSuccessSchema, { directory })
      if (identity) await commitAs(identity, [directory])
      // OpenCode has looked at the folder before, and goes by that until it is told.
      await opencodeClient.initializeGit(directory).catch(() => null)
      await untilRefreshed(directory)
      // Read from the store directly: values taken from a hook would still be those of the render
      // in which the button was clicked. A missing entry counts as not detected, too.
      const { isGitRepo, statusError } = useGitStore.getState().directories.get(directory) ?? {}
      if (!isGitRepo) toast.error(t('gitView.toast.initializeGitNotDetected'), { description: statusError })
    } catch (error) {
      toast.failure(t('gitView.toast.initializeGitFailed'), error)
    }
    // Reached after success and failure alike, as the catch above doesn't throw again. Until then
    // the button is disabled, so a second click can't start another run.
    setBusy(false)
  }
  return (
    <Button size="sm" variant="outline" disabled={isBusy} onClick={() => void initialize()}>
      {isBusy && <Spinner />}
      {t('gitView.empty.initializeGit')}
    </Button>
  )
}
