/*
 * Shows the error of an answer as a notice whose look follows the kind of error. Below the text it
 * may add a link to the provider's settings, a hint to send again and the details of the response,
 * each under its own condition. The link works through the UI store, since the settings are no
 * part of this tree.
 */
import { useContext } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { useDeviceInfo } from '../../../runtime/platform'
import { useUIStore } from '../../../shell/ui-store'
import { Icon } from '../../../ui/icons/icon'
import { LinkButton } from '../../../ui/link-button'
import { CanRevertContext } from '../actions/can-revert'
import type { MessageError } from '../message-error'
import { ErrorDetails } from '../parts/error-details'
import { LongErrorText } from '../parts/long-error-text'

/**
 * Runs on a click, so it reads the store directly instead of subscribing to it. It sets which
 * provider is wanted first and then asks for the jump to the settings.
 */
function openProvider(id: string): void {
  const { setSettingsProvidersOpenRequested, requestSettingsJump } = useUIStore.getState()
  setSettingsProvidersOpenRequested(id)
  requestSettingsJump('providers')
}

const card = 'my-1.5 rounded-[10px] border px-3 py-2'
/**
 * Has one entry for each value of `error.kind` that can arrive here, as the look is found by that
 * key. Two have a coloured box, the other two are muted lines without a border.
 */
const looks = {
  failed: { icon: 'error-warning', iconColor: 'text-error', frame: `${card} border-error-border bg-error-background` },
  retry: { icon: 'refresh', iconColor: 'text-warning', frame: `${card} border-warning-border bg-warning-background` },
  cut: { icon: 'error-warning', iconColor: 'text-warning', frame: 'py-1 text-muted-foreground' },
  stopped: { icon: 'stop-circle', iconColor: '', frame: 'py-1 text-muted-foreground' },
} as const

type MessageErrorNoticeProps = { error: MessageError; providerId?: string; isLatestTurn?: boolean }

/** Why an answer did not come to its end, and what the user can do. */
export function MessageErrorNotice({ error, providerId, isLatestTurn }: MessageErrorNoticeProps) {
  const { t } = useI18n()
  const { hasTouchOnlyPointer } = useDeviceInfo()
  // A refused sign-in gets no such hint, even in the latest turn. If `isLatestTurn` is not given,
  // the result is undefined and the hint stays away.
  const canSendAgain = useContext(CanRevertContext) && isLatestTurn && error.kind === 'failed' && !error.isSignInRefused
  const { icon, iconColor, frame } = looks[error.kind]
  return (
    <div className={`flex gap-2 text-ui ${frame}`}>
      <Icon name={icon} className={`mt-[3px] size-3.5 ${iconColor}`} />
      <div className="min-w-0 flex-1">
        <LongErrorText text={error.text}>
          {(text) => (
            <p className="wrap-anywhere whitespace-pre-wrap">
              <bdi>{text}</bdi>
            </p>
          )}
        </LongErrorText>
        {error.isSignInRefused && providerId && (
          <LinkButton isAlone className="mt-1 me-3 text-meta" onClick={() => openProvider(providerId)}>
            {t('chat.message.error.openProvider')}
          </LinkButton>
        )}
        {canSendAgain && (
          <p className="mt-1 text-meta text-muted-foreground">{t(`chat.message.error.sendAgain${hasTouchOnlyPointer ? 'ByTouch' : ''}`)}</p>
        )}
        {error.responseBody && <ErrorDetails body={error.responseBody} className="mt-1" />}
      </div>
    </div>
  )
}
