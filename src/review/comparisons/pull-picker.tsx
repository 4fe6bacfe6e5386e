/*
 * Searches the open pull requests at their host and stores the picked one as the compared pull
 * request of the folder. PullPicker holds the query and draws the button, while Pulls asks the
 * host and draws the entries, and is mounted only while the list is open. The host does the
 * searching, so the query is sent after a pause in typing, and further results are fetched on
 * demand. A pick reaches the review through the compared pull store, not through a callback.
 */
import { useState } from 'react'
import type { SourceControlContext } from '../../contract/source-control'
import { useI18n } from '../../i18n/i18n-provider'
import { placeOfItem } from '../../source-control/data/host-place'
import { referenceKey, useReferences } from '../../source-control/data/references'
import { itemLabel } from '../../source-control/items/item-looks'
import { FailureLine } from '../../ui/load-failure'
import { CommandEmpty, CommandGroup, CommandItem } from '../../ui/popups/command'
import { Spinner } from '../../ui/spinner'
import { useDebouncedValue } from '../../ui/use-debounced-value'
import { comparePull } from './compared-pull-store'
import { ComparisonPicker } from './comparison-picker'

/** In milliseconds: typing asks no host for every letter. */
const typingPause = 350

type PullPickerProps = {
  /**
   * The key under which a pick is stored, so it has to be the folder whose review reads it.
   */
  folder: string
  context: SourceControlContext
  /** Of the one that is shown. */
  label: string | null
}

/** Which pull request is shown. */
export function PullPicker({ folder, context, label }: PullPickerProps) {
  const { t } = useI18n()
  const [query, setQuery] = useState('')
  const provider = { provider: context.provider }
  // The same text serves as label and as value in the description, so without a pull request both
  // invite to select one.
  const text = label ?? t('diffView.pull.select', provider)
  return (
    <ComparisonPicker
      icon="git-pull-request"
      label={text}
      description={t('common.labelled', { label: t('diffView.scope.pull', provider), value: text })}
      searchLabel={t('references.picker.search')}
      {...{ query, setQuery }}
    >
      {(close) => <Pulls {...{ folder, context, label, query, close }} />}
    </ComparisonPicker>
  )
}

/**
 * A component of its own because it uses hooks: ComparisonPicker calls its children only while it
 * is open, and hooks called straight from there would come and go between renders.
 */
function Pulls({ folder, context, label, query, close }: PullPickerProps & { query: string; close(): void }) {
  const { t } = useI18n()
  // Trimmed first, so a space at the end starts no new search. Typing `fix` with 100 ms between
  // the letters sends one search, 350 ms after the `x`.
  const words = useDebouncedValue(query.trim(), typingPause)
  const { value, failure, reload, loadMore, isLoading } = useReferences({
    context,
    filter: { kind: 'pull', state: 'open', people: 'any', query: words },
  })
  // Without a value there is either a failure to show or an answer to wait for.
  if (!value)
    return failure ? (
      <FailureLine className="p-3" onTryAgain={reload}>
        {failure}
      </FailureLine>
    ) : (
      <Spinner className="m-4" />
    )
  // The text for an empty list goes by `words` and not by `query`, so it fits the search that was
  // sent and not the letters typed since.
  return (
    <>
      <CommandEmpty>
        {t(words ? 'references.picker.empty.search' : 'references.picker.empty.pulls', { provider: context.provider })}
      </CommandEmpty>
      <CommandGroup>
        {value.items.map(
          (item) =>
            item.kind === 'pull' && (
              <CommandItem
                key={referenceKey(item)}
                value={referenceKey(item)}
                aria-checked={itemLabel(item) === label}
                onSelect={() => {
                  // The context is derived from the item's `sourceRepo` and need not equal the one
                  // searched with. `headSha` is the commit that the list knew of; usePresentPull
                  // puts a newer one in its place once it hears of it.
                  comparePull(folder, { context: placeOfItem(context, item.sourceRepo), number: item.number, headSha: item.headSha })
                  close()
                }}
              >
                <span className="flex min-w-0 flex-1 flex-col">
                  <bdi className="truncate">
                    <bdi>{itemLabel(item)}</bdi> {item.title}
                  </bdi>
                  <bdi dir="ltr" className="truncate text-meta text-muted-foreground">
                    {item.head} → {item.base}
                  </bdi>
                </span>
              </CommandItem>
            ),
        )}
        {value.cursor !== null && (
          <CommandItem value="more" disabled={isLoading} onSelect={() => void loadMore()}>
            {t('diffView.pull.more')}
          </CommandItem>
        )}
      </CommandGroup>
    </>
  )
}
