/*
 * Draws the scan button and, apart from it, the message about a failed attempt to connect. Both
 * take the same `Connecting` value, so whoever shows them side by side passes one object to each:
 * pressing the button starts `scan`, and `isBusy` and `problem` decide what the two draw.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { callPhone } from '../../runtime/phone-plugins'
import { Button, type ButtonVariant } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import { Spinner } from '../../ui/spinner'
import type { Connecting } from './use-connecting'

/** For phones: reads the code that a server shows, and goes there. */
export function ScanButton({ connecting: { isBusy, scan }, variant }: { connecting: Connecting; variant?: ButtonVariant }) {
  const { t } = useI18n()
  return (
    <Button size="touch" variant={variant} disabled={isBusy} onClick={() => void scan()}>
      {isBusy ? <Spinner className="size-4" /> : <Icon name="qr-scan-2" />}
      {t(isBusy ? 'mobile.connect.connecting' : 'mobile.connect.scan.action')}
    </Button>
  )
}

/**
 * Draws nothing without a problem, even when the camera is forbidden: the way to the phone's
 * settings comes only below a message.
 */
export function ConnectingProblem({ connecting: { problem, isCameraForbidden } }: { connecting: Connecting }) {
  const { t } = useI18n()
  if (problem === null) return null
  return (
    <div role="alert" className="flex flex-col items-center gap-1 text-center text-ui text-error wrap-anywhere">
      {problem}
      {isCameraForbidden && (
        <Button variant="ghost" size="touch" onClick={() => void callPhone('App', 'openSettings').catch(() => {})}>
          {t('mobile.connect.scan.openSettings')}
        </Button>
      )}
    </div>
  )
}
