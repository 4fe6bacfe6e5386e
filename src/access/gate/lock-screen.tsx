/*
 * Shows what stands between the user and the server, and the way in that fits. The entrance read
 * from the server chooses title, text and controls: a password form, a field for a new link, or a
 * retry. An entrance found open marks the session as authenticated. Beside this, links to other
 * servers are collected while the screen is up, and one left over is offered again in the window
 * afterwards.
 */
import { useEffect, useRef, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { byCount } from '../../i18n/plural-forms'
import { parseUrl } from '../../lib/parse-url'
import { followConnectLinks } from '../../runtime/desktop-windows'
import { disconnectedRuntimeKey, getApiBaseUrl, getRelayTunnel, getRuntimeKey } from '../../runtime/endpoint'
import { hasHostKeeper } from '../../runtime/hosts/host-keeper'
import { leaveServer } from '../../runtime/hosts/host-routes'
import { isMiniChatWindow, isPhoneShell } from '../../runtime/platform'
import { isLoopbackHost, pageOrigin } from '../../runtime/server-address'
import { SessionAuthState } from '../../runtime/session-auth-store'
import { Button } from '../../ui/button'
import { AnimatedLogo } from '../../ui/icons/animated-logo'
import { offerServer } from '../servers/asked-connection'
import { connectBy } from '../servers/go-to-server'
import { OfferedServer, useOfferedLink } from '../servers/offered-server'
import { ConnectingProblem } from '../servers/scan-button'
import { ServerSwitcher } from '../servers/server-switcher'
import { useConnecting } from '../servers/use-connecting'
import { SignInForm } from '../sign-in/sign-in-form'
import { type Entrance, readEntrance } from './entrance'
import { lockTitleId } from './locked-window'
import { PairAgain } from './pair-again'
import { useServerName } from './server-name'

/** The window's server wants to know who is there. */
export function LockScreen() {
  const { t } = useI18n()
  // Starts as unknown, which already shows the password form, so nobody has to wait for the first
  // answer.
  const [entrance, setEntrance] = useState<Entrance>({ kind: 'unknown' })
  const server = useServerName()
  // Shared by the first read and the retry button, so both also notice a session that has been
  // opened meanwhile.
  const take = (found: Entrance) => {
    setEntrance(found)
    // Another window of this browser may have signed in.
    if (found.kind === 'open') SessionAuthState.getState().markAuthenticated()
  }
  // Needs no catch, as readEntrance turns its failures into the kind unknown.
  useEffect(() => void readEntrance().then(take), [])

  // The kinds divide the controls among them: limited gets the retry, closed and unknown the
  // password form, removed and tunnel the field for a link. Without a host keeper the last two get
  // only the text.
  return (
    <>
      <header className="flex flex-col items-center gap-2 text-center">
        <AnimatedLogo width={48} height={48} />
        <h1 id={lockTitleId} className="mt-2 text-[1.25rem] leading-7 font-semibold text-balance wrap-anywhere">
          {t(titleOf(entrance), { server })}
        </h1>
        <p className="text-ui text-pretty text-muted-foreground">{describe(entrance, server, t)}</p>
      </header>
      {hasHostKeeper() && <Offer />}
      {entrance.kind === 'limited' && (
        <Button className="w-full" onClick={() => void readEntrance().then(take)}>
          {t('sessionAuth.error.retry')}
        </Button>
      )}
      {(entrance.kind === 'removed' || entrance.kind === 'tunnel') && hasHostKeeper() && <PairAgain />}
      {(entrance.kind === 'closed' || entrance.kind === 'unknown') && (
        <>
          <SignInForm server={server} onLimited={(retryAfter) => setEntrance({ kind: 'limited', retryAfter })} />
          {isPlainWay() && <p className="text-center text-meta text-pretty text-muted-foreground">{t('sessionAuth.locked.plainWay')}</p>}
        </>
      )}
      {hasHostKeeper() && (
        <div className="flex flex-col gap-2 border-t pt-4 empty:hidden">
          <ServerSwitcher title={t('sessionAuth.locked.hostSwitcherHint')} isForOthers />
          {isPhoneShell() && (
            <Button variant="ghost" size="touch" onClick={leaveServer}>
              {t('sessionAuth.locked.otherServer')}
            </Button>
          )}
        </div>
      )}
    </>
  )
}

/** Whoever opens the link of a server, or reads its code with the phone's own camera, comes here, too. */
function Offer() {
  const connecting = useConnecting(connectBy)
  // What followConnectLinks returns is handed to React as the effect's cleanup. A mini chat window
  // doesn't follow links at all.
  useEffect(() => (isMiniChatWindow() ? undefined : followConnectLinks((link) => useOfferedLink.setState({ link }))), [])
  // The cleanup below is created once and would see only the connecting of the first render. The
  // ref carries the current busy state to it.
  const isFollowing = useRef(false)
  useEffect(() => void (isFollowing.current = connecting.isBusy), [connecting.isBusy])
  // Runs when the screen goes. If a connection is under way the link is already being followed,
  // and asking again would repeat the question.
  useEffect(() => () => void (isFollowing.current || askInWindow()), [])
  return (
    <div className="flex flex-col gap-2 empty:hidden">
      <OfferedServer connecting={connecting} />
      <ConnectingProblem connecting={connecting} />
    </div>
  )
}

/** Whoever has signed in first may still want to go to the server of the link. */
function askInWindow(): void {
  const { link } = useOfferedLink.getState()
  // A phone that has left its server goes on offering it.
  if (link === null || getRuntimeKey() === disconnectedRuntimeKey) return
  // Cleared before the offer is made, so that the same link is not left in the store to be offered
  // a second time.
  useOfferedLink.setState({ link: null })
  void offerServer(link)
}

/** Whether others in the network can read what is typed here. */
function isPlainWay(): boolean {
  // An empty base URL means the page's own origin. Plain http to another machine gives true;
  // https, a loopback host, a relay tunnel or an address that can't be parsed gives false.
  const url = parseUrl(getApiBaseUrl() || pageOrigin())
  return getRelayTunnel() === null && url?.protocol === 'http:' && !isLoopbackHost(url.hostname)
}

/**
 * Closed and unknown share the title for unlocking, as both show the password form. For removed it
 * depends on the host keeper, since without one there is no field for a link.
 */
function titleOf({ kind }: Entrance) {
  if (kind === 'limited') return 'sessionAuth.error.rateLimitTitle'
  if (kind === 'removed') return hasHostKeeper() ? 'sessionAuth.removed.title' : 'sessionAuth.noPassword.title'
  return kind === 'tunnel' ? 'sessionAuth.locked.tunnelTitle' : 'sessionAuth.locked.unlockTitle'
}

function describe(entrance: Entrance, server: string, t: ReturnType<typeof useI18n>['t']): string {
  // A browser has an address for the link, and can't be let in by one for devices.
  if (entrance.kind === 'tunnel') return t(`sessionAuth.locked.${hasHostKeeper() ? 'tunnelPaste' : 'tunnelDescription'}`, { server })
  // Has to stand before the general case for removed, which would otherwise take phones as well.
  if (entrance.kind === 'removed' && isPhoneShell()) return t('sessionAuth.removed.descriptionPhone', { server })
  if (entrance.kind === 'removed')
    return hasHostKeeper() ? t('sessionAuth.removed.description', { server }) : t('sessionAuth.noPassword.description')
  // Past this line the entrance is limited, the one kind that carries retryAfter.
  if (entrance.kind !== 'limited') return t('sessionAuth.locked.passwordDescription')
  // Seconds become whole minutes, rounded up and at least 1: 90 gives 2, 20 gives 1. The count
  // then picks the singular or plural text.
  const minutes = Math.max(1, Math.ceil(entrance.retryAfter / 60))
  return t(byCount(minutes, 'sessionAuth.error.rateLimitDescriptionSingle', 'sessionAuth.error.rateLimitDescriptionPlural'), { minutes })
}
