/*
 * Creates a pairing link on opening, shows it as a QR code with the time it has left, and watches
 * the server for what becomes of it. The link ends as used, void or expired; being used replaces
 * the whole view, while the other two offer to make a new one. If the server can't be reached by
 * other devices, a way to the tunnel settings is shown in its place. Where a browser address is
 * known, its code can be shown instead of the link's.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import type { PairingCreated, PairingTransports } from '../../contract/devices'
import { useI18n } from '../../i18n/i18n-provider'
import { isLoopbackHost } from '../../runtime/server-address'
import { explainFailure } from '../../sessions/describe-failure'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { Icon } from '../../ui/icons/icon'
import { LinkButton } from '../../ui/link-button'
import { Placeholder } from '../../ui/placeholder'
import { useCopyText } from '../../ui/use-copied'
import { useSecondTick } from '../../ui/use-ticker'
import { createPairingSession, getPairingTransports, listPairings } from './client-auth-api'
import { QrCode } from './qr-code'

type AddDeviceDialogProps = { isOpen: boolean; onClose: () => void; onChange: () => void }

/** A link that lets in one device, as text and for its camera. It goes on working when the dialog is closed. */
export function AddDeviceDialog({ isOpen, onClose, onChange }: AddDeviceDialogProps) {
  return (
    <Dialog open={isOpen} onOpenChange={(next) => !next && onClose()}>
      <DialogContent className="max-w-sm">
        <Pairing onClose={onClose} onChange={onChange} />
      </DialogContent>
    </Dialog>
  )
}

/** The address of this page, where other devices can use it as well. */
const knownAddress = () => (isLoopbackHost(location.hostname) || !location.protocol.startsWith('http') ? undefined : location.origin)

/**
 * `created`, `failure`, `isUsed` and `isVoid` together tell the state. Used is checked first, then
 * unreachable; the view below covers waiting, the link, its end and a failed request.
 */
function Pairing({ onClose, onChange }: Omit<AddDeviceDialogProps, 'isOpen'>) {
  const { t } = useI18n()
  const [created, setCreated] = useState<PairingCreated | null>(null)
  const [isUnreachable, setUnreachable] = useState(false)
  const [failure, setFailure] = useState<unknown>(null)
  const [isUsed, setUsed] = useState(false)
  // The link vanished from the server without being used. Running out of time is not kept here but
  // worked out from the clock.
  const [isVoid, setVoid] = useState(false)
  const [showsAddress, setShowsAddress] = useState(false)
  const address = useBrowserAddress()
  // A ref, because it has to outlast further runs of the effect: `create` changes whenever
  // `onChange` does, and that must not make another link.
  const isAsked = useRef(false)
  // Also used for trying again, so it first clears what the last link left behind. With neither a
  // link nor a failure, the busy placeholder shows.
  const create = useCallback(async () => {
    setFailure(null)
    setCreated(null)
    setVoid(false)
    try {
      const pairing = await createPairingSession({ serverUrl: knownAddress() })
      setCreated(pairing)
      // Null is the answer for a server that no other device can reach; it is not a failure.
      setUnreachable(!pairing)
      onChange()
    } catch (error) {
      setFailure(error)
    }
  }, [onChange])
  useEffect(() => {
    // Each call makes a link of its own.
    if (isAsked.current) return
    isAsked.current = true
    // `create` sets state before its first await. In a microtask that happens after the effect and
    // not within it.
    queueMicrotask(create)
  }, [create])

  // Ticks only while there is a link whose time has to be counted down.
  const now = useSecondTick(created !== null && !isUsed)
  // Held at 0 once the time is over. It is also 0 before there is a link, which is why `isOver`
  // asks for `created` as well.
  const left = created ? Math.max(0, Date.parse(created.pairing.expiresAt) - now) : 0
  const isOver = created !== null && (isVoid || left === 0)
  // Without an id the effect below stops asking, so a link that is used, void or expired is not
  // looked up any more.
  const id = isUsed || isOver ? undefined : created?.pairing.id
  useEffect(() => {
    if (!id) return
    let isCurrent = true
    const look = async () => {
      const known = await listPairings().catch(() => null)
      // A failed call says nothing about the link, and one that is still pending needs no change.
      // Past this line the link is gone from the pending ones.
      if (!isCurrent || !known || known.pending.some((pairing) => pairing.id === id)) return
      // Another window may have cancelled the link.
      if (known.used.includes(id)) setUsed(true)
      else setVoid(true)
      // Whoever opened the dialog hears of it, whether the link was used or cancelled.
      onChange()
    }
    const timer = setInterval(look, 1500)
    // Clearing the interval doesn't stop a call under way. `isCurrent` drops its answer, which
    // could otherwise mark a newer link as used or void.
    return () => {
      isCurrent = false
      clearInterval(timer)
    }
  }, [id, onChange])

  if (isUsed) {
    return (
      <>
        <DialogHeader>
          <DialogTitle>{t('settings.remoteInstances.addDevice.done')}</DialogTitle>
          <DialogDescription>{t('settings.remoteInstances.addDevice.doneDescription')}</DialogDescription>
        </DialogHeader>
        <DialogFooter>
          <Button onClick={onClose}>{t('settings.remoteInstances.addDevice.close')}</Button>
        </DialogFooter>
      </>
    )
  }
  if (isUnreachable) {
    // Closes this dialog before the settings change to the tunnel page.
    const openTunnelPage = () => {
      onClose()
      useUIStore.getState().setSettingsPage('tunnel')
    }
    return (
      <>
        <DialogHeader>
          <DialogTitle>{t('settings.remoteInstances.addDevice.unreachable')}</DialogTitle>
          <DialogDescription>{t('settings.remoteInstances.addDevice.unreachableDescription')}</DialogDescription>
        </DialogHeader>
        <DialogFooter>
          <Button onClick={openTunnelPage}>{t('settings.remoteInstances.addDevice.setUpTunnel')}</Button>
        </DialogFooter>
      </>
    )
  }
  return (
    <>
      <DialogHeader>
        <DialogTitle>{t('settings.remoteInstances.addDevice.title')}</DialogTitle>
        <DialogDescription>{t('settings.remoteInstances.addDevice.description')}</DialogDescription>
      </DialogHeader>
      {(failure !== null || isOver) && (
        <Placeholder
          isFailure
          title={t(isOver ? 'settings.remoteInstances.addDevice.expired' : 'settings.remoteInstances.addDevice.failed')}
          action={<Button onClick={() => void create()}>{t('settings.remoteInstances.addDevice.again')}</Button>}
        >
          {failure !== null && explainFailure(failure)}
        </Placeholder>
      )}
      {created && !isOver && <PairingLink link={created.connectUrl} left={left} address={showsAddress ? address : undefined} />}
      {!created && failure === null && <Placeholder isBusy className="aspect-square" />}
      {address && (
        <p className="border-t pt-3 text-meta text-muted-foreground wrap-anywhere">
          {t('settings.remoteInstances.addDevice.inBrowser', { address })}{' '}
          {created && !isOver && (
            <LinkButton aria-pressed={showsAddress} onClick={() => setShowsAddress(!showsAddress)}>
              {t(`settings.remoteInstances.addDevice.${showsAddress ? 'showLink' : 'showAddress'}`)}
            </LinkButton>
          )}
        </p>
      )}
    </>
  )
}

/** `address`: shown in place of the link's code. */
function PairingLink({ link, left, address }: { link: string; left: number; address?: string }) {
  const { t } = useI18n()
  // The button copies the link even while the code shows the address.
  const [isCopied, copy] = useCopyText()
  // Rounded up, so that 0:00 doesn't show while time is left: 59,001 ms are 60 seconds and read
  // "1:00", 65,000 ms read "1:05".
  const seconds = Math.ceil(left / 1000)
  const time = `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
  return (
    <>
      <QrCode text={address ?? link} label={t(`settings.remoteInstances.addDevice.${address ? 'qrCodeOfAddress' : 'qrCode'}`)} />
      <div className="flex items-center justify-between gap-3">
        <p role="timer" className="text-meta text-muted-foreground tabular-nums">
          {t('settings.remoteInstances.addDevice.timeLeft', { time })}
        </p>
        <Button variant="outline" size="sm" onClick={() => copy(link)}>
          <Icon name={isCopied ? 'check' : 'file-copy'} />
          {t('settings.remoteInstances.addDevice.copyLink')}
        </Button>
      </div>
    </>
  )
}

/** Any browser in the network can use the server, too. */
function useBrowserAddress(): string | undefined {
  const [transports, setTransports] = useState<PairingTransports | null>(null)
  // Asked once for each mount. If it fails, the state stays null and no address is offered,
  // without a message.
  useEffect(() => void getPairingTransports().then(setTransports, () => {}), [])
  // The page's own address wins if others can use it; otherwise the first one in the local
  // network, or undefined if there is none.
  return knownAddress() ?? transports?.lan[0]
}
