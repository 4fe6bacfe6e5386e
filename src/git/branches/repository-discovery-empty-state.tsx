/*
 * Tells that a folder has no repository and offers to create one there, unless the folder is too
 * wide for that. The button creates the repository first and then fetches the status of the
 * folder.
 */
import { useState } from 'react'
import { gitSuccessSchema } from '../../contract/git'
import { useI18n } from '../../i18n/i18n-provider'
import { isPathWithin } from '../../lib/paths'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import { Spinner } from '../../ui/spinner'
import { toast } from '../../ui/toast'
import { changeRepository } from '../api/change-repository'
import { fetchStatus } from '../git-state'

/** For a folder without a repository. */
export function RepositoryDiscoveryEmptyState({ directory }: { directory: string }) {
  const { t } = useI18n()
  // All that somebody has would become one repository.
  const isTooWide = useDirectoryStore(({ homeDirectory }) => isPathWithin(homeDirectory, directory))
  // A folder that is too wide still gets the explanation, only without the button.
  return (
    <div className="flex min-h-0 flex-1 flex-col items-center justify-center gap-2 p-6 text-center text-muted-foreground">
      <Icon name="git-branch" className="size-5" />
      <h2 className="font-medium text-foreground">{t('gitView.empty.notGitRepository')}</h2>
      <p className="max-w-80">{t('gitView.empty.notGitRepositoryDescription')}</p>
      {!isTooWide && <InitializeGitButton directory={directory} />}
    </div>
  )
}

function InitializeGitButton({ directory }: { directory: string }) {
  const { t } = useI18n()
  const [isBusy, setBusy] = useState(false)
  const initialize = async () => {
    // Disables the button until both steps are over, so a second press can't start another run
    // meanwhile.
    setBusy(true)
    try {
      await changeRepository('init', gitSuccessSchema, { directory, failure: 'Failed to create the repository' })
      // Has to follow the creation, since a status read earlier would still describe a folder
      // without a repository.
      await fetchStatus(directory)
    } catch (error) {
      // Either step can end here, so the toast may also appear when the repository exists and only
      // its status couldn't be fetched. Something thrown that is no Error leaves just the title.
      toast.error(t('gitView.toast.initializeGitFailed'), { description: error instanceof Error ? error.message : undefined })
    }
    // Reached after a failure as well, because the catch doesn't throw again; the button can then
    // be pressed once more.
    setBusy(false)
  }
  return (
    <Button size="sm" variant="outline" disabled={isBusy} onClick={() => void initialize()}>
      {isBusy && <Spinner />}
      {t('gitView.empty.initializeGit')}
    </Button>
  )
}
