/*
 * Shows git's failure text for a folder and chooses the button from that text: an ownership
 * complaint leads to a trust question, another failure to a new reading of the status.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { explainFailure } from '../../sessions/describe-failure'
import { Button } from '../../ui/button'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { TryAgainButton } from '../../ui/load-failure'
import { Placeholder } from '../../ui/placeholder'
import { toast } from '../../ui/toast'
import { trustGitDirectory } from '../api/changes-api'
import { fetchStatus } from '../state/git-state'

/** Why git can't read it, in git's own words, and the way out. */
export function UnreadableRepository({ directory, failure }: { directory: string; failure: string }) {
  const { t } = useI18n()
  // Git reads no repository of another user: its settings could name programs.
  const isForeign = failure.includes('dubious ownership')
  const trust = async () => {
    const isMeant = await confirmQuestion.ask({
      title: t('gitView.foreign.title'),
      message: t('gitView.foreign.message', { directory }),
      action: t('gitView.foreign.confirm'),
    })
    // A declined question ends here without a call. The click handler drops the promise, so a
    // failed call has to be caught here to reach the user as a toast.
    if (isMeant) await trustGitDirectory(directory).catch((error: unknown) => toast.error(explainFailure(error)))
  }
  // Reading again can't get past git's ownership refusal while the folder is untrusted, so that
  // case offers trust in place of a retry.
  const action = isForeign ? (
    <Button size="sm" variant="outline" onClick={() => void trust()}>
      {t('gitView.foreign.trust')}
    </Button>
  ) : (
    <TryAgainButton onClick={() => fetchStatus(directory)} />
  )
  return (
    <Placeholder isFailure title={t('gitView.failed.title')} action={action}>
      <span className="block font-mono text-meta wrap-anywhere whitespace-pre-wrap select-text">
        <bdi>{failure}</bdi>
      </span>
    </Placeholder>
  )
}
