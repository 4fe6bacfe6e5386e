/*
 * Draws the context panel for the session that the UI store names as current. The token figures
 * come from one hook and the messages from another, so the two can be there independently: without
 * usage the figures show dashes and the shares are left out, while the list still stands. Messages
 * are first cut down to those still in context, and both the shares and the list work on that cut.
 * Whether the cut is whole decides the wording of the count, the label of the remainder and
 * whether earlier messages can be loaded.
 */
import { useMemo, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import type { MessageWithParts } from '../../runtime/opencode/records'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useSessionSync } from '../../sync/messages/use-session-sync'
import { useSessionMessageList } from '../../sync/message-hooks'
import { useSessionHistorySnapshot } from '../../sync/sync-hooks'
import { Button } from '../../ui/button'
import { Placeholder } from '../../ui/placeholder'
import { useFormats } from '../statistics/use-formats'
import { ContextMessageList } from './context-message-list'
import { contextAuthors, estimateShares, messagesInContext } from './context-shares'
import { type SessionContext, useContextUsage } from './use-context-usage'

/** What the agent of the window's session has in mind: how much, from whom, and message by message. */
export function ContextInspector() {
  const { t } = useI18n()
  const sessionId = useSessionUiStore((state) => state.currentSessionId)
  const directory = useSessionUiStore((state) => state.currentSessionDirectory)
  // Both are needed, as the history below is looked up by session and directory together.
  if (!sessionId || !directory)
    return (
      <Placeholder icon="donut-chart-fill" title={t('contextSidebar.empty.title')}>
        {t('contextSidebar.empty.description')}
      </Placeholder>
    )
  // The key mounts everything anew for another session, so opened rows, the copied mark and
  // measured heights don't carry over.
  return <SessionInspector key={sessionId} sessionId={sessionId} directory={directory} />
}

function SessionInspector({ sessionId, directory }: { sessionId: string; directory: string }) {
  const { t } = useI18n()
  const usage = useContextUsage()
  const all = useSessionMessageList(sessionId, directory)
  // A cut makes a new array, so it is kept until `all` changes. Otherwise each drawing would
  // estimate the shares and measure the list again.
  const messages = useMemo(() => messagesInContext(all), [all])
  // Even an incomplete history can hold the whole context. With 50 messages loaded and a completed
  // compaction at index 30, 20 remain, and 20 < 50 shows that something was cut. A compaction at
  // index 0 cuts nothing, so there the role of the first message decides.
  const { complete } = useSessionHistorySnapshot(sessionId, directory)
  // State and not a ref: the element exists only after the first drawing, and setting it draws
  // again, so that the list gets it.
  const [scroller, setScroller] = useState<HTMLElement | null>(null)
  // What came before a compaction is out of the agent's mind.
  const isWhole = complete || messages.length < all.length || messages[0]?.info.role === 'compaction'
  // This stands after all hooks, since React needs the same hooks in the same order whether or not
  // there are messages.
  if (messages.length === 0) {
    return (
      <Placeholder icon="donut-chart-fill" title={t('contextSidebar.noAnswer.title')}>
        {t('contextSidebar.noAnswer.description')}
      </Placeholder>
    )
  }
  return (
    <div ref={setScroller} className="@container min-h-0 grow overflow-y-auto">
      <div className="flex flex-col gap-5 p-4">
        <ContextFigures usage={usage} />
        {usage && usage.usedTokens !== null && <Shares messages={messages} usedTokens={usage.usedTokens} isWhole={isWhole} />}
        <section aria-label={t('contextSidebar.messages.title')} className="flex flex-col gap-1">
          <div className="flex items-baseline justify-between gap-4">
            <h2 className="text-ui font-semibold">{t('contextSidebar.messages.title')}</h2>
            <span className="text-meta text-muted-foreground">
              {t(isWhole ? 'contextSidebar.messages.all' : 'contextSidebar.messages.loaded', { count: messages.length })}
            </span>
          </div>
          <ContextMessageList messages={messages} scroller={scroller} />
          {!isWhole && <LoadEarlier sessionId={sessionId} directory={directory} />}
        </section>
      </div>
    </div>
  )
}

/**
 * Shown only while the context isn't whole. The button is disabled during a load, so a second
 * click can't ask for the same messages again.
 */
function LoadEarlier({ sessionId, directory }: { sessionId: string; directory: string }) {
  const { t } = useI18n()
  const { loadMore } = useSessionSync()
  const { status } = useSessionHistorySnapshot(sessionId, directory)
  return (
    <Button
      variant="ghost"
      size="sm"
      className="self-start"
      disabled={status === 'loading'}
      onClick={() => void loadMore(sessionId, directory)}
    >
      {t('contextSidebar.messages.loadEarlier')}
    </Button>
  )
}

function ContextFigures({ usage }: { usage: SessionContext | null }) {
  const { t } = useI18n()
  const { compact, cost, percent } = useFormats()
  // The defaults cover a missing `usage`; a null inside it passes through. Both end as null, which
  // the cells draw as unknown.
  const { usedTokens = null, limit = null } = usage ?? {}
  // A fraction, not a percentage: 84,200 of 200,000 gives 0.421. It stays null when either number
  // is unknown, so that no made-up 0 is shown.
  const share = usedTokens !== null && limit !== null ? usedTokens / limit : null
  // The note on compaction needs a usage whose tokens are null. With no usage at all the
  // comparison sees undefined, and the note stays away.
  return (
    <div className="flex flex-col gap-2">
      <dl className="grid grid-cols-2 gap-px overflow-hidden rounded-lg border bg-border @md:grid-cols-4">
        <ContextStatCell label={t('contextSidebar.stat.used')} value={share} format={percent} />
        <ContextStatCell label={t('contextSidebar.stat.tokens')} value={usedTokens} format={compact} />
        <ContextStatCell label={t('contextSidebar.stat.limit')} value={limit} format={compact} />
        <ContextStatCell label={t('contextSidebar.stat.cost')} value={usage?.cost ?? null} format={cost} />
      </dl>
      {usage?.usedTokens === null && <p className="text-meta text-muted-foreground">{t('contextSidebar.compacted')}</p>}
    </div>
  )
}

type ContextStatCellProps = { label: string; value: number | null; format: (value: number | null) => string }

/**
 * Only null counts as unknown; 0 is a figure and gets formatted. The dash is marked as an image
 * with a name, so that a screen reader says the word for unknown.
 */
function ContextStatCell({ label, value, format }: ContextStatCellProps) {
  const { t } = useI18n()
  const unknown = t('contextSidebar.stat.unknown')
  return (
    <div className="flex min-w-0 flex-col bg-background px-3 py-2">
      <dt className="text-meta text-muted-foreground">{label}</dt>
      <dd className="truncate text-ui-header font-medium tabular-nums">
        {value === null ? (
          <span role="img" aria-label={unknown} title={unknown}>
            —
          </span>
        ) : (
          format(value)
        )}
      </dd>
    </div>
  )
}

/**
 * Needs an entry for each of `contextAuthors` and for `rest`, as bar and legend look colors up by
 * those names. The classes are written out whole because Tailwind finds them by reading the
 * source.
 */
const colors = { user: 'bg-primary', assistant: 'bg-info', tool: 'bg-primary/35', other: 'bg-foreground/50', rest: 'bg-foreground/25' }

type SharesProps = { messages: readonly MessageWithParts[]; usedTokens: number; isWhole: boolean }

function Shares({ messages, usedTokens, isWhole }: SharesProps) {
  const { t } = useI18n()
  const { compact, percent } = useFormats()
  // With 10,000 tokens used and 8,000 characters by the user alone, the user gets 8,000 / 4 =
  // 2,000 and the rest 8,000. With 60,000 characters the estimate of 15,000 is scaled down to
  // 10,000, and nothing is left for the rest.
  const shares = useMemo(() => estimateShares(messages, usedTokens), [messages, usedTokens])
  // Bar and legend share this order, with the rest last. Empty shares are dropped, so they leave
  // no gap in the bar. With 0 tokens used each share is 0 and nothing is shown, so the divisions
  // below never meet a zero.
  const shown = ([...contextAuthors, 'rest'] as const).filter((author) => shares[author] > 0)
  // While earlier messages aren't loaded, their tokens are in `usedTokens` but their texts can't
  // be measured. They fall into the rest, which then gets a label that says so.
  return (
    <section aria-label={t('contextSidebar.shares.title')} className="flex flex-col gap-2">
      <h2 className="text-ui font-semibold">{t('contextSidebar.shares.title')}</h2>
      <div aria-hidden="true" className="flex h-2 gap-px overflow-hidden rounded-full">
        {shown.map((author) => (
          <div key={author} className={colors[author]} style={{ flexGrow: shares[author] / usedTokens }} />
        ))}
      </div>
      <dl className="flex flex-col gap-1">
        {shown.map((author) => (
          <div key={author} className="flex items-center gap-2">
            <dt className="flex min-w-0 grow items-center gap-2">
              <span className={`size-2 shrink-0 rounded-full ${colors[author]}`} />
              <span className="truncate">
                {t(author === 'rest' && !isWhole ? 'contextSidebar.shares.restWithEarlier' : `contextSidebar.shares.${author}`)}
              </span>
            </dt>
            <dd className="shrink-0 tabular-nums">≈ {compact(shares[author])}</dd>
            <dd className="w-14 text-end text-muted-foreground tabular-nums">{percent(shares[author] / usedTokens)}</dd>
          </div>
        ))}
      </dl>
      <p className="text-meta text-muted-foreground">{t('contextSidebar.shares.hint')}</p>
    </section>
  )
}
