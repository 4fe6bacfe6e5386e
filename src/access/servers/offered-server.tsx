import { create } from 'zustand'
import { useI18n } from '../../i18n/i18n-provider'
import { parseConnectLink } from '../../runtime/hosts/connect-link'
import { Button } from '../../ui/button'
import { describePlaces } from './link-places'
import type { Connecting } from './use-connecting'

/** A link to a server that came from outside, and has neither been followed nor refused yet. */
export const useOfferedLink = create<{ link: string | null }>()(() => ({ link: null }))

/** For screens without a workspace, which could ask about the link. */
export function OfferedServer({ connecting }: { connecting: Connecting }) {
  const { t } = useI18n()
  const text = useOfferedLink((state) => state.link)
  const link = text === null ? null : parseConnectLink(text)
  if (text === null || !link) return null
  const accept = async () => {
    // After a failure the link may still be good.
    if ((await connecting.connectBy(text)) === null) useOfferedLink.setState({ link: null })
  }
  return (
    <Button
      size="touch"
      className="h-auto min-h-touch py-2 whitespace-normal wrap-anywhere"
      disabled={connecting.isBusy}
      onClick={() => void accept()}
    >
      {t('mobile.connect.offer', { server: describePlaces(link) })}
    </Button>
  )
}
