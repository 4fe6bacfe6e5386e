/*
 * Tells the user which version the server has and offers an update below, with the offer's code
 * loaded only when this is drawn.
 */
import { useI18n } from '../../../i18n/i18n-provider'
import { LateView } from '../../../ui/late-view'

/**
 * Kept outside the component so that `LateView` gets the same function on each render.
 */
const loadOffer = () => import('../../updates/server-update-offer').then((module) => module.ServerUpdateOffer)

/** The server is older than this application can work with. */
export function OutdatedServer({ version }: { version: string }) {
  const { t } = useI18n()
  return (
    <>
      <h2 className="font-semibold">{t('startup.serverOutdated.title')}</h2>
      <p className="text-muted-foreground">{t('startup.serverOutdated.description', { version })}</p>
      <LateView load={loadOffer} props={{}} />
    </>
  )
}
