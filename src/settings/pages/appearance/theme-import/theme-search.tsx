/*
 * Searches a catalog of theme extensions and lists what it finds. The typed text belongs to the
 * parent: it goes up through `onQueryChange`, comes back as `query`, and reaches the catalog
 * trimmed and delayed. The hook keeps the last outcome together with the query and attempt it
 * belongs to, and the list shows it only while both still match. Until then there is a spinner,
 * and after a failure a line that starts another attempt. Pressing an entry hands the whole
 * extension to `onOpen`.
 */
import { useEffect, useState } from 'react'
import { longestCatalogQuery, type ThemeCatalogAnswer, type ThemeExtension } from '../../../../contract/themes'
import { useI18n } from '../../../../i18n/i18n-provider'
import { searchThemeCatalog } from '../../../../theme/editor-themes/theme-candidates'
import { Icon } from '../../../../ui/icons/icon'
import { Input } from '../../../../ui/input'
import { FailureLine } from '../../../../ui/load-failure'
import { Spinner } from '../../../../ui/spinner'
import { useDebouncedValue } from '../../../../ui/use-debounced-value'

const typingPause = 350

type ThemeSearchProps = { query: string; onQueryChange: (query: string) => void; onOpen: (extension: ThemeExtension) => void }

export function ThemeSearch({ query, onQueryChange, onOpen }: ThemeSearchProps) {
  const { t } = useI18n()
  // Trimmed before the delay, so 'nord' and 'nord ' are the same value and a space at the end
  // starts no new search. An empty text is searched like any other. The field itself shows the
  // untrimmed `query`, otherwise no space could be typed between two words.
  const { answer, hasFailed, retry } = useCatalogSearch(useDebouncedValue(query.trim(), typingPause))
  // `answer` is null both while loading and after a failure, so the spinner has to rule out
  // `hasFailed`. An offline answer still lists its extensions below the warning. "Nothing found"
  // needs a registry; without one the note at the end stands alone or below the extensions that
  // were found.
  return (
    <div className="flex min-h-0 flex-col gap-2">
      <Input
        type="search"
        aria-label={t('settings.themeImport.search')}
        placeholder={t('settings.themeImport.search')}
        maxLength={longestCatalogQuery}
        value={query}
        onChange={(event) => onQueryChange(event.target.value)}
      />
      <div aria-live="polite" className="flex max-h-[min(45dvh,18rem)] min-h-24 flex-col gap-0.5 overflow-y-auto">
        {hasFailed && (
          <FailureLine className="py-2" onTryAgain={retry}>
            {t('settings.themeImport.catalogError')}
          </FailureLine>
        )}
        {!hasFailed && !answer && (
          <p className="flex items-center gap-2 py-2 text-muted-foreground">
            <Spinner />
            {t('common.loading')}
          </p>
        )}
        {answer?.isOffline && <p className="py-1 text-meta text-warning">{t('settings.themeImport.offline')}</p>}
        {answer?.extensions.length === 0 && answer.hasRegistry && (
          <p className="py-2 text-muted-foreground">{t('settings.themeImport.empty')}</p>
        )}
        {answer?.extensions.map((extension) => (
          <button
            key={`${extension.namespace}.${extension.name}`}
            type="button"
            className="flex items-center gap-3 rounded-md px-2 py-1.5 text-start hover:bg-hover active:bg-active pointer-coarse:min-h-touch"
            onClick={() => onOpen(extension)}
          >
            <ThemeCatalogIcon extension={extension} />
            <span className="flex min-w-0 flex-col">
              <bdi className="truncate font-medium">{extension.label}</bdi>
              <span className="truncate text-meta text-muted-foreground">{extension.namespace}</span>
            </span>
          </button>
        ))}
        {answer?.hasRegistry === false && <p className="py-2 text-meta text-muted-foreground">{t('settings.themeImport.noRegistry')}</p>}
      </div>
    </div>
  )
}

/**
 * An outcome with the request it belongs to. A null `answer` means that the request failed; as
 * long as none has ended, the state itself is null.
 */
type Search = { query: string; attempt: number; answer: ThemeCatalogAnswer | null }

function useCatalogSearch(query: string) {
  const [attempt, setAttempt] = useState(0)
  const [last, setLast] = useState<Search | null>(null)
  useEffect(() => {
    const stopped = new AbortController()
    const { signal } = stopped
    // An aborted search may still settle. Its outcome is dropped here, so a slow answer to an
    // earlier query can't replace that of a later one.
    const tell = (answer: ThemeCatalogAnswer | null) => !signal.aborted && setLast({ query, attempt, answer })
    // A rejection becomes a null answer. One caused by the abort takes the same path and is
    // dropped in `tell`, so typing on doesn't show up as a failure.
    searchThemeCatalog(query, signal).then(tell, () => tell(null))
    // Runs before the next search as well as on unmounting, so at most one search at a time can
    // still report.
    return () => stopped.abort()
  }, [query, attempt])
  // Compared during render instead of resetting the state: if `last` is for 'nord' and the query
  // becomes 'dark', this is false at once and the spinner appears without a moment of old results.
  // With `last` still null the first comparison fails, so `last.attempt` isn't read.
  const isCurrent = last?.query === query && last.attempt === attempt
  return {
    answer: isCurrent ? last.answer : null,
    hasFailed: isCurrent && last.answer === null,
    // A new number makes the effect run again for an unchanged query. It also makes the failed
    // outcome outdated, so the failure line gives way to the spinner.
    retry: () => setAttempt(attempt + 1),
  }
}

function ThemeCatalogIcon({ extension: { icon } }: { extension: ThemeExtension }) {
  const [hasFailed, setFailed] = useState(false)
  // A missing icon and one that fails to load end in the same placeholder. It has the size of the
  // image, so the names stay aligned.
  if (!icon || hasFailed) {
    return (
      <span className="grid size-9 shrink-0 place-items-center rounded-md bg-active text-muted-foreground">
        <Icon name="palette" />
      </span>
    )
  }
  return (
    <img
      src={icon}
      alt=""
      loading="lazy"
      referrerPolicy="no-referrer"
      className="size-9 shrink-0 rounded-md object-contain"
      onError={() => setFailed(true)}
    />
  )
}
