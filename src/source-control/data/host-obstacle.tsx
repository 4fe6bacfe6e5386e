/*
 * Turns the state of a host place into what stands where its content would be: nothing when ready,
 * a busy placeholder, a failure with another try, or a hint. The two states that signing in can
 * solve share a button that leads to the integration settings.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { LoadFailure } from '../../ui/load-failure'
import { Placeholder } from '../../ui/placeholder'
import type { HostPlace } from './host-place'

/** Why nothing of a host can show. `onLeave`: for a dialog, which would lie over the settings. */
export function HostObstacle({ place, onLeave }: { place: HostPlace; onLeave?: () => void }) {
  const { t } = useI18n()
  if (place.state === 'ready') return null
  if (place.state === 'loading') return <Placeholder isBusy title={t('references.picker.loading')} />
  if (place.state === 'failed')
    return (
      <LoadFailure title={t('gitView.pr.statusUnavailable')} onTryAgain={place.reload}>
        {place.message}
      </LoadFailure>
    )
  if (place.state === 'no-repository')
    return (
      <Placeholder icon="git-pull-request" title={t('gitView.pr.noRepository')}>
        {t('gitView.pr.noRepositoryHint')}
      </Placeholder>
    )
  // Leaves first, so that a dialog is told to close before the jump to the settings is requested.
  const connect = () => {
    onLeave?.()
    useUIStore.getState().requestSettingsJump('integrations')
  }
  const action = (
    <Button size="sm" variant={place.state === 'none' ? 'outline' : undefined} onClick={connect}>
      {t('gitView.pr.connect')}
    </Button>
  )
  // A GitLab of one's own is only known once somebody is signed in there.
  if (place.state === 'none')
    return (
      <Placeholder icon="git-pull-request" title={t('gitView.pr.noHost')} action={action}>
        {t('gitView.pr.noHostHint')}
      </Placeholder>
    )
  // Just "signed-out" is left here, which is why `place.host` can be read. A new state in
  // `HostPlace` needs its own branch above.
  return (
    <Placeholder icon="git-pull-request" title={t('gitView.pr.signedOut')} action={action}>
      {t('gitView.pr.signedOutHint', { provider: place.host.provider })}
    </Placeholder>
  )
}
