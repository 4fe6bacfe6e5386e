/*
 * Lists the results of a web search, with the provider named below them. WebSearchResultList
 * chooses between the list and a line that there are none, and takes the provider's name from the
 * store. Each result is one link as a whole, with the site's icon, title, host, date and snippet
 * inside it. Dates pass through formatPublished, which leaves alone what it can't read.
 */
import type { WebSearchOutput, WebSearchResult } from '../../../config/catalogues/web-search-output'
import { useWebSearchStore } from '../../../config/catalogues/web-search-store'
import { useI18n } from '../../../i18n/i18n-provider'
import { Icon } from '../../../ui/icons/icon'
import { Favicon, WebLink } from './web-link'

export function WebSearchResultList({ output, providerId }: { output: WebSearchOutput; providerId: string | null }) {
  const { t } = useI18n()
  // The name is undefined until the store is ready, and also when no provider has this id. The
  // line below then shows the bare id. Without an id there is no such line, whether or not there
  // were results.
  const providerName = useWebSearchStore(({ state }) => {
    return state.kind === 'ready' ? state.snapshot.providers.find(({ id }) => id === providerId)?.name : undefined
  })
  return (
    <div className="p-1">
      {output.kind === 'empty' ? (
        <p className="px-2 py-1 text-muted-foreground">{t('chat.webSearch.noResults')}</p>
      ) : (
        <ul>
          {output.results.map((result, index) => (
            <WebSearchResultItem key={index} result={result} />
          ))}
        </ul>
      )}
      {providerId && (
        <p className="px-2 py-1 text-micro text-muted-foreground">
          {t('chat.webSearch.provider', { provider: providerName ?? providerId })}
        </p>
      )}
    </div>
  )
}

function WebSearchResultItem({ result: { url, host, title, published, snippet } }: { result: WebSearchResult }) {
  const { locale } = useI18n()
  // The span around the icon is relative because Favicon places its image absolutely, with no
  // size, until it has loaded. A title of null gives way to the host.
  return (
    <li>
      <WebLink href={url} className="group/result flex gap-2 rounded-md px-2 py-1.5 -outline-offset-2 hover:bg-hover active:bg-active">
        <span className="relative flex h-5 shrink-0 items-center">
          <Favicon url={url} fallback={<Icon name="global" className="size-3.5 text-muted-foreground" />} />
        </span>
        <span className="flex min-w-0 flex-col items-start">
          <bdi className="max-w-full truncate font-medium group-hover/result:underline">{title ?? host}</bdi>
          <span className="text-meta text-muted-foreground tabular-nums">
            <bdi>{host}</bdi>
            {published && (
              <>
                {' '}
                · <bdi>{formatPublished(published, locale)}</bdi>
              </>
            )}
          </span>
          {snippet?.trim() && <bdi className="mt-0.5 line-clamp-2 text-muted-foreground wrap-anywhere">{snippet}</bdi>}
        </span>
      </WebLink>
    </li>
  )
}

/** Providers also answer "2 days ago". A bare day is the same day everywhere. */
function formatPublished(text: string, locale: string): string {
  // Only text that starts like 2024-03-05 is parsed, since engines differ in what else Date.parse
  // accepts. Something like 2024-13-45 has the form but gives NaN, and is shown as it came.
  const time = /^\d{4}-\d\d-\d\d/.test(text) ? Date.parse(text) : NaN
  // A bare 2024-03-05 is parsed as midnight UTC. Formatted in a zone west of UTC it would turn
  // into 4 March, so the zone is fixed here too.
  return Number.isNaN(time) ? text : new Date(time).toLocaleDateString(locale, { dateStyle: 'medium', timeZone: 'UTC' })
}
