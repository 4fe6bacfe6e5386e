/*
 * Renders what a message search has found, and the words that stand in when there is nothing to
 * list. The search state comes from outside; hits become rows, and choosing one hands a function
 * to `onChoose`, which decides when it runs. That function shows the chat, opens the session and
 * points the search at the hit. The notice is a component of its own, because it can stand below
 * hits as well as in their place.
 */
import { useI18n } from '../../../i18n/i18n-provider'
import type { TranslationKey } from '../../../i18n/translate'
import { projectDisplayLabel } from '../../../sessions/lists/list-labels'
import { openSessionTarget } from '../../../sessions/open-session-target'
import type { MessageHit, MessageSearch } from '../../../shell/message-search'
import { showChat } from '../../../shell/show-chat'
import { CommandGroup, CommandItem } from '../../../ui/popups/command'
import { Icon } from '../../../ui/icons/icon'
import { createProjectFinder } from '../open-place'
import { messageValue, MessageRow } from './message-row'
import type { MessageHits } from './use-message-hits'

type MoreMessages = { label: string; onSelect: () => void }

type MessageListProps = {
  search: MessageSearch
  state: MessageHits
  /** The row below the hits. */
  more?: MoreMessages
  onChoose: (run: () => unknown) => void
}

/**
 * The list adds the number of its hits to this, so the row gets another value with each page:
 * "messages:more:30", then "messages:more:60".
 */
export const moreMessagesValue = 'messages:more'

/** Hits as a group of the palette's list. */
export function MessageList({ search, state, more, onChoose }: MessageListProps) {
  const { t } = useI18n()
  // Made anew with each render, so it reads the present projects and worktrees. Within one render,
  // hits from the same folder share one lookup.
  const findProject = createProjectFinder()
  // With `more` given, the group stays even without hits, so that its row can still be reached.
  if (state.hits.length === 0 && !more) return null
  return (
    <CommandGroup heading={t('commandPalette.group.messages')}>
      {state.hits.map((hit) => (
        <MessageRow
          key={messageValue(hit)}
          hit={hit}
          projectLabel={projectDisplayLabel(findProject(hit))}
          splitSnippet={search.splitSnippet}
          onSelect={(chosen) => onChoose(() => openMessage(search, chosen))}
        />
      ))}
      {more && <MoreMessagesRow {...more} value={`${moreMessagesValue}:${state.hits.length}`} />}
    </CommandGroup>
  )
}

export function MoreMessagesRow({ label, onSelect, value = moreMessagesValue }: MoreMessages & { value?: string }) {
  return (
    <CommandItem value={value} className="text-muted-foreground" onSelect={onSelect}>
      <Icon name="search" />
      {label}
    </CommandItem>
  )
}

/**
 * Opening the session isn't waited for: `reveal` is called at once, whether or not the session has
 * finished opening.
 */
function openMessage(search: MessageSearch, hit: MessageHit): void {
  showChat()
  void openSessionTarget(hit.sessionId)
  search.reveal(hit)
}

/**
 * "loading" has no text on purpose of the type, which lets a status be missing: an empty list that
 * still loads shows no notice.
 */
const notices: { [Status in MessageHits['status']]?: TranslationKey } = {
  idle: 'commandPalette.messages.idle',
  'too-short': 'commandPalette.messages.tooShort',
  unavailable: 'commandPalette.messages.unavailable',
  error: 'commandPalette.messages.error',
  ready: 'commandPalette.messages.nothingFound',
}

/** Stands in the place of hits, or below them while more may come. */
export function MessageNotice({ state }: { state: MessageHits }) {
  const { t } = useI18n()
  const isEmpty = state.hits.length === 0
  // Reading goes before every status, also when there are hits. Otherwise only an empty list gets
  // a notice: "ready" with no hits says that nothing was found, "ready" with three gives false,
  // and nothing is rendered.
  const noticeKey = state.isReading ? 'commandPalette.messages.reading' : isEmpty && notices[state.status]
  return (
    noticeKey && (
      <p role="status" className={`px-3 text-center text-muted-foreground ${isEmpty ? 'py-6' : 'py-2 text-meta'}`}>
        {t(noticeKey)}
      </p>
    )
  )
}
