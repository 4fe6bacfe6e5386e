/*
 * Shows the commits that useCommitComparison has read as a searchable list and hands a pick back
 * through `select`. The commits, the selected hash, the loading state and the error come in as
 * props; the query is the state it holds itself. Opening the list asks for the log again, while
 * the commits already read stay on show until the answer is there.
 */
import { useState } from 'react'
import { formatMessageTime } from '../../i18n/message-time'
import { useI18n } from '../../i18n/i18n-provider'
import { useUIStore } from '../../shell/ui-store'
import { fuzzyFilter } from '../../ui/fuzzy'
import { Icon } from '../../ui/icons/icon'
import { FailureLine } from '../../ui/load-failure'
import { CommandEmpty, CommandGroup, CommandItem } from '../../ui/popups/command'
import { Spinner } from '../../ui/spinner'
import { ComparisonPicker } from './comparison-picker'
import type { CommitComparison } from './use-commit-comparison'

/** Which of the last commits is shown. */
export function CommitPicker({ commits, selectedHash, isLoading, error, refresh, select }: CommitComparison) {
  const { t } = useI18n()
  const timeFormat = useUIStore((state) => state.timeFormatPreference)
  const [query, setQuery] = useState('')
  // Undefined when the selected commit is not among those read, for instance because newer ones
  // have pushed it out of the list since it was picked.
  const selected = commits.find(({ hash }) => hash === selectedHash)
  // The whole hash is searched, although a row shows just its first eight characters, so a longer
  // pasted one can be found too.
  const found = fuzzyFilter(commits, query, ({ message, author_name, hash }) => [message, author_name, hash])
  // With `||` an empty message also falls through to the hash. A selected `0123456789ab` that is
  // not in the list is shown as `01234567`, and with nothing selected the text asks for a choice.
  const label = selected?.message || selectedHash?.slice(0, 8) || t('commitComparison.select')
  // `onOpen` is left out during a read, as another `refresh` would abandon that one and start
  // over.
  return (
    <ComparisonPicker
      icon="git-commit"
      label={label}
      description={
        selectedHash ? t('common.labelled', { label: t('commitComparison.mode'), value: `${label} (${selectedHash.slice(0, 8)})` }) : label
      }
      searchLabel={t('commitComparison.search')}
      onOpen={isLoading ? undefined : refresh}
      {...{ query, setQuery }}
    >
      {(close) => {
        // Only a first read shows the spinner. In a later one `commits` still holds the earlier
        // answer.
        if (isLoading && commits.length === 0) return <Spinner className="m-4" />
        // An error takes the place of the list even if earlier commits are known, and it stays
        // until a new attempt has answered.
        if (error) {
          return (
            <FailureLine className="p-3" onTryAgain={refresh}>
              {t('commitComparison.loadError')} {error}
            </FailureLine>
          )
        }
        return (
          <>
            <CommandEmpty>{t('gitView.history.noneFound')}</CommandEmpty>
            <CommandGroup>
              {found.map(({ hash, message, author_name: author, date }) => (
                <CommandItem
                  key={hash}
                  value={hash}
                  onSelect={() => {
                    select(hash)
                    close()
                  }}
                >
                  <span className="flex min-w-0 flex-1 flex-col">
                    <bdi className="truncate">{message}</bdi>
                    <span className="truncate text-meta text-muted-foreground">
                      <bdi>{author}</bdi> · {formatMessageTime(Date.parse(date), timeFormat)} ·{' '}
                      <span className="font-mono">{hash.slice(0, 8)}</span>
                    </span>
                  </span>
                  {hash === selectedHash && <Icon name="check" className="shrink-0" />}
                </CommandItem>
              ))}
            </CommandGroup>
          </>
        )
      }}
    </ComparisonPicker>
  )
}
