/*
 * Draws the row of buttons that ends a key form: the other way to sign in, if there is one, then
 * cancel and connect. It keeps no state, and connect has no click handler because it submits the
 * form around it, which does the sending and closing.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { Spinner } from '../../ui/spinner'

type ConnectButtonsProps = {
  /** Signing in without the key that this form asks for. */
  otherWay: { label: string; start(): void } | null
  isBusy: boolean
  hasKey: boolean
  onClose(): void
}

/** Below a form that takes a key for an account. */
export function ConnectButtons({ otherWay, isBusy, hasKey, onClose }: ConnectButtonsProps) {
  const { t } = useI18n()
  return (
    <div className="flex flex-wrap items-center justify-end gap-2">
      {otherWay && (
        <Button
          variant="outline"
          size="sm"
          className="me-auto"
          disabled={isBusy}
          onClick={() => {
            // The form closes without waiting, so whatever the start leads to has to be shown
            // outside it.
            otherWay.start()
            onClose()
          }}
        >
          {otherWay.label}
        </Button>
      )}
      <Button variant="ghost" size="sm" disabled={isBusy} onClick={onClose}>
        {t('settings.common.actions.cancel')}
      </Button>
      <Button type="submit" size="sm" disabled={isBusy || !hasKey}>
        {isBusy && <Spinner className="size-3.5" />}
        {t('settings.integrations.add.connect')}
      </Button>
    </div>
  )
}
