import { formatList } from '../../i18n/format-list'
import { translateNow as t } from '../../i18n/translate-now'
import { parseUrl } from '../../lib/parse-url'
import type { ConnectLinkPayload } from '../../runtime/hosts/connect-link'
import { hostDisplayLabel } from '../../runtime/hosts/host-addresses'

/** Where the link leads, for the question whether to go there: by each way that it names, since any may be taken. Its label is anybody's. */
export function describePlaces({ candidates }: ConnectLinkPayload): string {
  const places = candidates.map((way) =>
    way.type === 'relay' ? t('mobile.connect.relay', { relay: parseUrl(way.relayUrl)?.host ?? way.relayUrl }) : hostDisplayLabel(way.url),
  )
  return formatList(new Set(places))
}
