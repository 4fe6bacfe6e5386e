/*
 * Lists the prompts by day, narrowed by a query, and leads from them into the transcript. The
 * query and the way out live in the outer component, the chosen row and the scroll position in the
 * inner one. Typing narrows the entries, the selection follows from what remains, and Enter or a
 * row asks the navigation to scroll there. All ways of closing from inside pass through one
 * callback, which notes whether the reader went somewhere before it closes the dialog, because
 * that decides where the focus goes.
 */
import { Fragment, useCallback, useEffect, useId, useLayoutEffect, useRef, useState, type KeyboardEvent } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { foldText } from '../../../lib/fold-text'
import { formatDateGroupLabel } from '../../../sessions/lists/time-labels'
import { useUIStore } from '../../../shell/ui-store'
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from '../../../ui/dialogs/dialog'
import { Icon } from '../../../ui/icons/icon'
import { isImeComposing } from '../../../ui/ime-composing'
import { SearchInput } from '../../../ui/search-input'
import { LinkButton } from '../../../ui/link-button'
import { Spinner } from '../../../ui/spinner'
import type { PromptItem } from './prompt-previews'
import { TimelineRow } from './timeline-row'
import type { TranscriptNavigation } from './use-transcript-navigation'

export type TimelineDialogProps = {
  open: boolean
  onOpenChange(open: boolean): void
  sessionId: string
  prompts: readonly PromptItem[]
  navigation: TranscriptNavigation
  /**
   * Takes away the row actions and their help; jumping, searching and loading remain.
   */
  readOnly: boolean
  canLoadEarlier: boolean
  isLoadingEarlier: boolean
  /** The last attempt to load older ones. */
  hasFailed: boolean
  onLoadEarlier(): void
}

/** The user's prompts in one list: to go to, to revert to, to fork from. */
export function TimelineDialog(props: TimelineDialogProps) {
  // Held outside `Timeline`, so the text does not depend on that component staying mounted.
  const [query, setQuery] = useState('')
  // Whoever went somewhere reads on there; others go on with what they did before.
  const hasGone = useRef(false)
  const finalFocus = () => (hasGone.current ? props.navigation.getFocusTarget() : true)
  const { onOpenChange } = props
  const leave = useCallback(
    (isGoing: boolean) => {
      // Must come before the closing call, since `finalFocus` reads it when the dialog gives up
      // the focus.
      hasGone.current = isGoing
      onOpenChange(false)
    },
    [onOpenChange],
  )
  return (
    <Dialog open={props.open} onOpenChange={(open) => (open ? onOpenChange(true) : leave(false))}>
      <DialogContent finalFocus={finalFocus} className="max-h-[85dvh] max-w-2xl gap-3 sm:max-h-[70vh]">
        <Timeline {...props} query={query} onQueryChange={setQuery} onLeave={leave} />
      </DialogContent>
    </Dialog>
  )
}

type TimelineProps = TimelineDialogProps & {
  query: string
  onQueryChange(query: string): void
  /** `isGoing`: to somewhere in the conversation. */
  onLeave(isGoing: boolean): void
}

function Timeline(props: TimelineProps) {
  const { sessionId, prompts, navigation, readOnly, canLoadEarlier, isLoadingEarlier, hasFailed, onLoadEarlier, onLeave, onQueryChange } =
    props
  const { t } = useI18n()
  const id = useId()
  const isMobile = useUIStore((state) => state.isMobile)
  const query = props.query.trim()
  // Both sides are folded alike, and the whole text is searched, so a match may lie beyond what
  // the shortened preview shows.
  const entries = query ? prompts.filter(({ text }) => foldText(text).includes(foldText(query))) : prompts
  // An id and not an index, so the choice stays on its prompt when older ones arrive above.
  const [chosenId, setChosenId] = useState<string | null>(null)
  // A choice that the query filters out no longer counts: the first match takes its place, or the
  // last prompt when there is no query. Undefined when the list is empty.
  const selected = entries.find(({ turnId }) => turnId === chosenId) ?? entries.at(query ? 0 : -1)

  const listRef = useRef<HTMLDivElement>(null)
  // `nearest` leaves the list still when the row is already in view.
  const showRow = (turnId: string | undefined) => document.getElementById(`${id}${turnId}`)?.scrollIntoView({ block: 'nearest' })
  // Starts at the end that holds the default selection: the top for matches, the bottom for the
  // full list.
  useLayoutEffect(() => void listRef.current?.scrollTo({ top: query ? 0 : listRef.current.scrollHeight }), [query])
  // Older prompts arrive above: what is in view stays there when the distance to the end does.
  const distanceToEnd = useRef<number | null>(null)
  // With a height of 1000 scrolled to 100, the distance is 900; when older rows make it 1600, the
  // list goes to 700 before the paint. The distance is kept while loading lasts and dropped
  // afterwards, or a later change of the query would move the list by it.
  useLayoutEffect(() => {
    const list = listRef.current
    if (list && distanceToEnd.current !== null) list.scrollTop = list.scrollHeight - distanceToEnd.current
    if (!isLoadingEarlier) distanceToEnd.current = null
  }, [entries.length, isLoadingEarlier])
  const loadEarlier = () => {
    // Measured before the request, while the old rows still give the height. The automatic loading
    // below skips this, as its list is empty.
    distanceToEnd.current = listRef.current && listRef.current.scrollHeight - listRef.current.scrollTop
    onLoadEarlier()
  }

  // What is not loaded may match as well.
  const isSearching = entries.length === 0 && query !== '' && canLoadEarlier && !hasFailed
  // Loads one batch at a time: when one ends without a match, the changed flag runs this again for
  // the next.
  useEffect(() => {
    if (isSearching && !isLoadingEarlier) onLoadEarlier()
  }, [isSearching, isLoadingEarlier, onLoadEarlier])
  // The order matters: a search that still goes on comes before a failure, and a failure before
  // "no match", which could not be told for certain then.
  const emptyText = isSearching
    ? 'chat.timeline.empty.searching'
    : hasFailed && query
      ? 'chat.history.loadFailed'
      : query
        ? 'chat.timeline.empty.search'
        : 'chat.timeline.empty.session'

  const close = useCallback(() => onLeave(false), [onLeave])
  const jump = useCallback(
    (turnId: string) => {
      // Closes only once the message is reached; otherwise the dialog stays open for another
      // choice.
      void navigation.scrollToMessageId(turnId).then((isReached) => isReached && onLeave(true))
    },
    [navigation, onLeave],
  )
  const press = (event: KeyboardEvent) => {
    // While an input method composes, Enter and the arrows belong to it. Other keys go on to the
    // search field.
    if (!selected || isImeComposing(event) || !['ArrowDown', 'ArrowUp', 'Enter'].includes(event.key)) return
    event.preventDefault()
    if (event.key === 'Enter') return jump(selected.turnId)
    // Wraps at both ends: of 5 entries, up from 0 gives -1, which `at` reads as the last, and down
    // from 4 gives 5 % 5 = 0.
    const { turnId } = entries.at((entries.indexOf(selected) + (event.key === 'ArrowUp' ? -1 : 1)) % entries.length)!
    setChosenId(turnId)
    showRow(turnId)
  }

  // Local calendar days, one for each entry. A heading stands where the day differs from the one
  // before; the first entry has none before it and so gets one.
  const days = entries.map(({ createdAt }) => new Date(createdAt).toDateString())
  return (
    <>
      <DialogHeader>
        <DialogTitle className="flex items-center gap-2 max-sm:justify-center">
          <Icon name="time" className="text-muted-foreground" />
          {t('chat.timeline.title')}
        </DialogTitle>
        {!isMobile && <DialogDescription>{t('chat.timeline.description')}</DialogDescription>}
      </DialogHeader>
      <SearchInput
        role="combobox"
        aria-expanded="true"
        aria-controls={id}
        aria-activedescendant={selected && `${id}${selected.turnId}`}
        label={t('chat.timeline.searchPlaceholder')}
        className="shrink-0"
        value={props.query}
        onValueChange={(text) => {
          // A new text starts again from the default selection, even if the chosen row would still
          // match.
          setChosenId(null)
          onQueryChange(text)
        }}
        onKeyDown={press}
      />
      {canLoadEarlier && (
        <LinkButton className="self-center text-meta" disabled={isLoadingEarlier} onClick={loadEarlier}>
          {isLoadingEarlier && <Spinner className="size-3.5" />}
          {t('chat.history.loadOlder')}
        </LinkButton>
      )}
      <div
        ref={listRef}
        id={id}
        role="grid"
        aria-label={t('chat.timeline.title')}
        className="-mx-2 min-h-24 scroll-pt-7 overflow-y-auto [overflow-anchor:none]"
      >
        {entries.length === 0 && (
          <p role="status" className="py-9 text-center text-muted-foreground">
            {t(emptyText)}
          </p>
        )}
        {entries.map((entry, index) => (
          <Fragment key={entry.turnId}>
            {days[index] !== days[index - 1] && (
              <p aria-hidden="true" className="sticky top-0 z-1 bg-elevated px-2 py-1.5 text-micro font-medium text-muted-foreground">
                {formatDateGroupLabel(entry.createdAt)}
              </p>
            )}
            <TimelineRow
              id={`${id}${entry.turnId}`}
              sessionId={sessionId}
              entry={entry}
              query={query}
              isSelected={entry === selected}
              hasActions={!readOnly}
              onSelect={setChosenId}
              onJump={jump}
              onDone={close}
            />
          </Fragment>
        ))}
      </div>
      <TimelineFooter navigation={navigation} hasHelp={!isMobile} hasActions={!readOnly} onDone={() => onLeave(true)} />
    </>
  )
}

type TimelineFooterProps = { navigation: TranscriptNavigation; hasHelp: boolean; hasActions: boolean; onDone(): void }

/**
 * Both links lead into the conversation, so the caller closes with `onLeave(true)` and the focus
 * goes to the transcript.
 */
function TimelineFooter({ navigation, hasHelp, hasActions, onDone }: TimelineFooterProps) {
  const { t } = useI18n()
  // Closes right after starting the action and ignores its result, unlike `jump`, which waits to
  // hear that the place was reached.
  const act = (action: () => unknown) => () => {
    action()
    onDone()
  }
  return (
    <div className="flex shrink-0 flex-col gap-1.5 border-t pt-3 text-meta text-muted-foreground">
      <div className="flex items-center gap-2 text-ui max-sm:justify-center">
        {hasHelp && <span className="font-medium text-foreground">{t('chat.timeline.actions.title')}</span>}
        <LinkButton isAlone onClick={act(() => navigation.scrollByTurnOffset(-1))}>
          {t('chat.timeline.actions.previousTurn')}
        </LinkButton>
        <span aria-hidden="true">/</span>
        <LinkButton isAlone onClick={act(navigation.resumeToLatest)}>
          {t('chat.timeline.actions.latest')}
        </LinkButton>
      </div>
      {hasHelp && <p>{t('chat.timeline.help.clickMessage')}</p>}
      {hasHelp && hasActions && (
        <>
          <p className="flex items-center gap-1.5">
            <Icon name="arrow-go-back" className="size-3.5" />
            {t('chat.timeline.help.undoToPoint')}
          </p>
          <p className="flex items-center gap-1.5">
            <Icon name="git-branch" className="size-3.5" />
            {t('chat.timeline.help.createSessionFromHere')}
          </p>
        </>
      )}
    </div>
  )
}
