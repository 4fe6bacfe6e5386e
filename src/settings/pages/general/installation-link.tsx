import { useI18n } from '../../../i18n/i18n-provider'
import { openExternalLink } from '../../../ui/external-link'
import { Icon } from '../../../ui/icons/icon'
import { LinkButton } from '../../../ui/link-button'

// OpenCode's makers say on this page what installs it. A command written down here could one day name somebody else's program.
const guide = 'https://github.com/anomalyco/opencode'

export function InstallationLink() {
  const { t } = useI18n()
  return (
    <LinkButton isAlone onClick={() => void openExternalLink(guide)}>
      {t('onboarding.localSetup.docs.default')}
      <Icon name="external-link" className="size-3.5" />
    </LinkButton>
  )
}
