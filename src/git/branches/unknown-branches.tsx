/*
 * Fills the place of a branch list from the git store's entry for the folder: a spinner at first,
 * an alert once reading has failed, nothing when the branches are there.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { Spinner } from '../../ui/spinner'
import { useGitStore } from '../state/git-store'

/** In a list of branches, until git has told them. */
export function UnknownBranches({ directory }: { directory: string }) {
  const { t } = useI18n()
  const isKnown = useGitStore((state) => state.directories.get(directory)?.branches !== undefined)
  const failure = useGitStore((state) => state.directories.get(directory)?.branchesError)
  // Branches that were read win over a failure, so the alert doesn't stand beside a list.
  if (isKnown) return null
  return failure ? (
    <p role="alert" className="p-3 text-error">
      {t('gitView.branch.failed')}: {failure}
    </p>
  ) : (
    <Spinner className="m-4" />
  )
}
