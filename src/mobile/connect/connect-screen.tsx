/*
 * Lays out the ways to reach a server on one page: an offered link, a scanned code, a saved server
 * or a typed address. The offered link, the scan button, the message about problems and the typed
 * form share one connecting state, so an attempt begun in one place can be shown in another.
 */
import { useState } from 'react'
import { ConnectionLogButton } from '../../access/servers/connection-log-button'
import { connectBy, goToServer, offerToGo } from '../../access/servers/go-to-server'
import { ConnectingProblem, ScanButton } from '../../access/servers/scan-button'
import { OfferedServer, useOfferedLink } from '../../access/servers/offered-server'
import { ServerForm } from '../../access/servers/server-form'
import { ServerSwitcher } from '../../access/servers/server-switcher'
import { useConnecting } from '../../access/servers/use-connecting'
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { AnimatedLogo } from '../../ui/icons/animated-logo'
import { TooltipProvider } from '../../ui/popups/tooltip'

/** Where a phone begins that has no server yet. */
export function ConnectScreen() {
  const { t } = useI18n()
  const [isTyping, setTyping] = useState(false)
  // Created once here and handed down. With a state of its own for each part, the message about
  // problems would not know of the attempts made by the others.
  const connecting = useConnecting(connectBy)
  // Serves only to choose the look of the scan button here: outlined while a link is offered, so
  // that it steps back behind that offer.
  const offered = useOfferedLink((state) => state.link)
  // The height leaves out the keyboard's inset, or nothing where that variable isn't set. After
  // the form has saved, hasChosen decides whether the host is only offered or gone to at once
  // through the shared state.
  return (
    <TooltipProvider>
      <main className="flex h-[calc(100dvh-var(--mv-keyboard-inset,0px))] overflow-y-auto bg-background text-foreground pt-(--mv-safe-area-top) pb-(--mv-safe-area-bottom)">
        <div className="m-auto flex w-full max-w-md flex-col gap-6 p-6">
          <header className="flex flex-col items-center gap-2 text-center">
            <AnimatedLogo width={56} height={56} />
            <h1 className="mt-2 text-[1.25rem] leading-7 font-semibold text-balance">{t('mobile.connect.title')}</h1>
            <p className="text-ui text-pretty text-muted-foreground">{t('mobile.connect.description')}</p>
          </header>
          <OfferedServer connecting={connecting} />
          <ScanButton connecting={connecting} variant={offered ? 'outline' : 'default'} />
          <ConnectingProblem connecting={connecting} />
          <ServerSwitcher title={t('mobile.connect.saved')} />
          {isTyping ? (
            <ServerForm
              submitLabel={t('mobile.connect.action')}
              onSaved={(host, hasChosen) => (hasChosen ? offerToGo(host) : connecting.run(() => goToServer(host)))}
              onCancel={() => setTyping(false)}
            />
          ) : (
            <Button variant="ghost" size="touch" onClick={() => setTyping(true)}>
              {t('mobile.connect.typeAddress')}
            </Button>
          )}
          <ConnectionLogButton size="touch" />
        </div>
      </main>
    </TooltipProvider>
  )
}
