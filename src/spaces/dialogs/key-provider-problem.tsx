/*
 * Explains an empty list of key providers: either the read failed, with a button to repeat it, or
 * it ended and found none.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { LinkButton } from '../../ui/link-button'
import type { KeyProviderReading } from './provider-keys'

/** Why there is no key to give. */
export function KeyProviderProblem({ reading: { providers, isReading, failure, again } }: { reading: KeyProviderReading }) {
  const { t } = useI18n()
  if (failure) {
    return (
      <p role="alert" className="text-error">
        {t('spaces.keys.unread', { reason: failure })}{' '}
        <LinkButton type="button" onClick={again}>
          {t('common.tryAgain')}
        </LinkButton>
      </p>
    )
  }
  // During a read an empty list proves nothing yet, so nothing is rendered.
  return !isReading && providers.length === 0 && <p className="text-muted-foreground">{t('spaces.keys.noneTaken')}</p>
}
