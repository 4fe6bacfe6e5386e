/*
 * Turns the reason for a failed reading into a translated sentence that names the provider and the
 * program it belongs to.
 */
import type { LimitProvider } from '../../contract/usage'
import type { Translate } from '../../i18n/translate'
import type { LimitsEntry } from './limits-store'

/** What is wrong, and what to do about it. */
export function describeFailure(
  failure: NonNullable<LimitsEntry['failure']>,
  { name, access, place }: LimitProvider,
  t: Translate,
): string {
  const params = { provider: name, program: place }
  // There is no default case: under strict type checks, a new reason without a case here fails to
  // compile, since the function must return a string.
  switch (failure) {
    case 'refused':
      // A refused key and a refused sign-in need different advice.
      return t(access === 'key' ? 'settings.usage.failure.refusedKey' : 'settings.usage.failure.refusedSignIn', params)
    case 'expired':
      return t('settings.usage.failure.expired', params)
    case 'signed-out':
      return t('settings.usage.failure.signedOut', params)
    case 'busy':
      return t('settings.usage.failure.busy', params)
    case 'unreachable':
      return t('settings.usage.failure.unreachable', params)
    case 'unknown-answer':
      return t('settings.usage.failure.unknownAnswer', params)
    case 'server':
      return t('settings.usage.failure.server')
  }
}
