/*
 * Asks the server at intervals whether its relay identity is in conflict, and shows a warning
 * while it is. The warning offers a reset, except to a window that itself came through the relay.
 * A reset asks for confirmation, takes the new conflict state from the server's answer, and then
 * has the runtime learn the new identity.
 */
import { useEffect, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { getRelayTunnel } from '../../runtime/endpoint'
import { learnNewIdentity } from '../../runtime/hosts/learn-server-ids'
import { Button } from '../../ui/button'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { Icon } from '../../ui/icons/icon'
import { toast } from '../../ui/toast'
import { hasRelayConflict, resetRelayIdentity } from './client-auth-api'

const period = 15_000
const key = 'settings.remoteInstances.clientAuth.relayConflict'

/** Two servers with one identity, as after copying a data folder, take each other's place at the relay. */
export function RelayIdentityConflictBanner() {
  const { t } = useI18n()
  const [hasConflict, setConflict] = useState(false)
  const [isResetting, setResetting] = useState(false)
  useEffect(() => {
    // An answer can arrive after the banner is gone; this flag makes it drop.
    let isMounted = true
    // A failed request is passed over, so the last known answer stands until the next look.
    const look = () =>
      void hasRelayConflict().then(
        (found) => isMounted && setConflict(found),
        () => {},
      )
    const timer = setInterval(look, period)
    // The timer first fires after a whole period, so the first look is made by hand.
    look()
    return () => {
      isMounted = false
      clearInterval(timer)
    }
  }, [])

  const reset = async () => {
    const isMeant = await confirmQuestion.ask({
      title: t(`${key}.confirmTitle`),
      message: t(`${key}.confirmMessage`),
      action: t(`${key}.confirmAction`),
      destructive: true,
    })
    if (!isMeant) return
    setResetting(true)
    try {
      // The answer says whether a conflict remains, so the banner can go at once and not only at
      // the next look.
      setConflict(await resetRelayIdentity())
      // The server has its new identity by now, so a failure here must not end in the toast that
      // says the reset failed.
      await learnNewIdentity().catch(() => {})
      toast.success(t(`${key}.toast.success`))
    } catch (error) {
      toast.failure(t(`${key}.toast.failed`), error)
    }
    // Reached after success and failure alike, which frees the button for another try.
    setResetting(false)
  }
  if (!hasConflict) return null
  // Whoever comes through the relay would cut off the branch they sit on.
  const isFromAfar = getRelayTunnel() !== null
  return (
    <div
      role="alert"
      className="mb-6 flex flex-wrap items-center gap-x-3 gap-y-2 rounded-lg border border-warning-border bg-warning-background px-3.5 py-2.5 text-ui"
    >
      <Icon name="alert" className="size-4 text-warning" />
      <div className="min-w-0 flex-[1_1_14rem]">
        <p className="font-medium">{t(`${key}.title`)}</p>
        <p className="text-meta">{t(`${key}.${isFromAfar ? 'fromAfar' : 'description'}`)}</p>
      </div>
      {!isFromAfar && (
        <Button variant="outline" size="sm" disabled={isResetting} onClick={() => void reset()}>
          {t(`${key}.action`)}
        </Button>
      )}
    </div>
  )
}
