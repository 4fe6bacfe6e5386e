/*
 * Shows one found message as a row of the palette: an icon for its author, the snippet with the
 * matching words marked, and a line of facts below. The search splits the snippet into pieces, so
 * this code needs no knowledge of how words match. The row's value is built by an exported
 * function, since the list and the mode around it must name the same row in the same way.
 */
import { formatTimeOfDay, type TimeFormatPreference } from '../../../i18n/message-time'
import { formatDate } from '../../../i18n/format-date'
import { useI18n } from '../../../i18n/i18n-provider'
import type { TranslationKey } from '../../../i18n/translate'
import type { MessageHit, MessageSearch } from '../../../shell/message-search'
import { useUIStore } from '../../../shell/ui-store'
import { CommandItem } from '../../../ui/popups/command'
import { Icon, type IconName } from '../../../ui/icons/icon'

/**
 * Keyed by every role of a hit, so a new role doesn't compile until it has an icon and a name
 * here.
 */
const authors: Record<MessageHit['role'], { icon: IconName; nameKey: TranslationKey }> = {
  user: { icon: 'user-3', nameKey: 'commandPalette.messages.byYou' },
  assistant: { icon: 'chat-ai-3', nameKey: 'commandPalette.messages.byAgent' },
  reasoning: { icon: 'brain-ai-3', nameKey: 'commandPalette.messages.inReasoning' },
}

/**
 * The role is part of the value, so two hits with the same id but different roles remain two rows.
 * It is also the React key in the list.
 */
export function messageValue({ role, id }: MessageHit): string {
  return `message:${role}:${id}`
}

type MessageRowProps = {
  hit: MessageHit
  projectLabel?: string
  splitSnippet: MessageSearch['splitSnippet']
  onSelect: (hit: MessageHit) => void
}

/** Where in a message the words stand, and whose message it is. */
export function MessageRow({ hit, projectLabel, splitSnippet, onSelect }: MessageRowProps) {
  const { t } = useI18n()
  const { icon, nameKey } = authors[hit.role]
  const clock = useUIStore((state) => state.timeFormatPreference)
  // Facts that are empty are dropped before the dots are set between them, so a missing project
  // leaves no gap. Only reasoning is named in writing; for the other roles the icon's label tells
  // the author.
  const facts = [
    hit.role === 'reasoning' && t(nameKey),
    hit.sessionTitle || t('commandPalette.session.untitled'),
    projectLabel,
    formatMoment(hit.createdAt, clock),
  ]
  return (
    <CommandItem value={messageValue(hit)} className="items-start" onSelect={() => onSelect(hit)}>
      <Icon name={icon} aria-label={t(nameKey)} className="mt-0.5 text-muted-foreground" />
      <div className="min-w-0 grow">
        <p dir="auto" className="line-clamp-2">
          {splitSnippet(hit.snippet).map(({ text, match }, index) => (
            <span key={index} className={match ? 'rounded-xs bg-primary/25' : undefined}>
              {text}
            </span>
          ))}
        </p>
        <p className="truncate text-meta text-muted-foreground">
          {facts.filter(Boolean).map((fact, index) => (
            <span key={index}>
              {index > 0 && ' · '}
              <bdi>{fact}</bdi>
            </span>
          ))}
        </p>
      </div>
    </CommandItem>
  )
}

/** Of today the time of day, and the year only where it is another one. */
function formatMoment(time: number, clock: TimeFormatPreference): string {
  const date = new Date(time)
  // An unreadable time gives an empty text, which the row then leaves out, instead of a broken
  // date.
  if (Number.isNaN(date.getTime())) return ''
  // Compares calendar days in local time, not a span of 24 hours: at 00:10, a message from 23:50
  // already gets a date.
  if (date.toDateString() === new Date().toDateString()) return formatTimeOfDay(time, clock)
  const year = date.getFullYear() === new Date().getFullYear() ? undefined : 'numeric'
  return formatDate(date, { month: 'short', day: 'numeric', year })
}
