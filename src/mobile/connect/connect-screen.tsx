import { useEffect, useRef, useState } from 'react'
import { ConnectionLogButton } from '../../access/servers/connection-log-button'
import { ServerForm } from '../../access/servers/server-form'
import { ServerSwitcher } from '../../access/servers/server-switcher'
import { useI18n } from '../../i18n/i18n-provider'
import { parseConnectLink } from '../../runtime/hosts/connect-link'
import { callPhone } from '../../runtime/phone-plugins'
import { Button } from '../../ui/button'
import { AnimatedLogo } from '../../ui/icons/animated-logo'
import { Icon } from '../../ui/icons/icon'
import { Spinner } from '../../ui/spinner'
import { TooltipProvider } from '../../ui/popups/tooltip'
import { connectBy, goToServer, useOfferedLink } from './connect'
import { scanCode } from './scan-code'

/** Where a phone begins that has no server yet. */
export function ConnectScreen() {
  const { t } = useI18n()
  const [isTyping, setTyping] = useState(false)
  const [isBusy, setBusy] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)
  const [isForbidden, setForbidden] = useState(false)
  const offered = useOfferedLink((state) => state.link)
  const isMounted = useRef(true)
  useEffect(() => {
    isMounted.current = true
    return () => void (isMounted.current = false)
  }, [])

  const run = async (action: () => Promise<string | null>) => {
    setBusy(true)
    setProblem(null)
    setForbidden(false)
    const found = await action()
    if (!isMounted.current) return
    setProblem(found)
    setBusy(false)
  }
  const connect = (text: string) => connectBy(text, () => isMounted.current)
  const scan = () => run(async () => {
    const answer = await scanCode()
    if (answer.kind === 'read') return connect(answer.text)
    setForbidden(answer.kind === 'forbidden')
    return answer.kind === 'cancelled' ? null : t(`mobile.connect.scan.${answer.kind}`)
  })
  const acceptOffer = (link: string) => {
    useOfferedLink.setState({ link: null })
    void run(() => connect(link))
  }
  return (
    <TooltipProvider>
      <main className="flex h-[calc(100dvh-var(--mv-keyboard-inset,0px))] overflow-y-auto bg-background text-foreground pt-(--mv-safe-area-top) pb-(--mv-safe-area-bottom)">
        <div className="m-auto flex w-full max-w-md flex-col gap-6 p-6">
          <header className="flex flex-col items-center gap-2 text-center">
            <AnimatedLogo width={56} height={56} />
            <h1 className="mt-2 text-[1.25rem] leading-7 font-semibold text-balance">{t('mobile.connect.title')}</h1>
            <p className="text-ui text-pretty text-muted-foreground">{t('mobile.connect.description')}</p>
          </header>
          {offered && (
            <Button size="touch" disabled={isBusy} onClick={() => acceptOffer(offered)}>
              {t('mobile.connect.offer', { server: parseConnectLink(offered)?.label ?? t('mobile.connect.unnamed') })}
            </Button>
          )}
          <Button size="touch" variant={offered ? 'outline' : 'default'} disabled={isBusy} onClick={() => void scan()}>
            {isBusy ? <Spinner className="size-4" /> : <Icon name="qr-scan-2" />}
            {t(isBusy ? 'mobile.connect.connecting' : 'mobile.connect.scan.action')}
          </Button>
          {problem && (
            <div role="alert" className="flex flex-col items-center gap-1 text-center text-ui text-error wrap-anywhere">
              {problem}
              {isForbidden && (
                <Button variant="ghost" size="touch" onClick={() => void callPhone('App', 'openSettings').catch(() => {})}>{t('mobile.connect.scan.openSettings')}</Button>
              )}
            </div>
          )}
          <ServerSwitcher title={t('mobile.connect.saved')} />
          {isTyping ? (
            <ServerForm submitLabel={t('mobile.connect.action')} onSaved={async (host) => setProblem(await goToServer(host))} onCancel={() => setTyping(false)} />
          ) : (
            <Button variant="ghost" size="touch" onClick={() => setTyping(true)}>{t('mobile.connect.typeAddress')}</Button>
          )}
          <ConnectionLogButton size="touch" />
        </div>
      </main>
    </TooltipProvider>
  )
}
