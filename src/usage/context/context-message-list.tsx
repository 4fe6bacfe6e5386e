/*
 * Lists messages as rows that open to show their raw record, and draws only those near the visible
 * part of a scroller that belongs to the parent. Since the list starts somewhere below the
 * scroller's top, its offset is measured after layout, given to the virtualizer, and taken off
 * again when rows are placed. Which rows are open and which was copied is kept in the list, by
 * message id, because a row loses its own state when it scrolls out of view.
 */
import { useVirtualizer } from '@tanstack/react-virtual'
import { useLayoutEffect, useMemo, useRef, useState } from 'react'
import { formatMessageTime } from '../../i18n/message-time'
import { useI18n } from '../../i18n/i18n-provider'
import type { TranslationKey } from '../../i18n/translate'
import { toggleSetMember } from '../../lib/collections'
import type { MessageRecord, MessageWithParts } from '../../runtime/opencode/records'
import { useUIStore } from '../../shell/ui-store'
import { copyText } from '../../ui/copy-text'
import { IconButton } from '../../ui/icon-button'
import { Icon } from '../../ui/icons/icon'
import { JsonTree } from '../../ui/json-tree/json-tree'
import { moveThroughRows } from '../../ui/row-keys'
import { useFormats } from '../statistics/use-formats'
import { summarizeMessage, withoutData } from './message-summary'

type ContextMessageListProps = {
  messages: readonly MessageWithParts[]
  /** Null until it is there. */
  scroller: HTMLElement | null
}

/**
 * In pixels, and only a first guess: each drawn row is measured, so opened or touch-sized rows get
 * their real height.
 */
const rowHeight = 32

/** The newest comes first. Only the rows in view are drawn. */
export function ContextMessageList({ messages, scroller }: ContextMessageListProps) {
  // A copy, since the given array is read-only. Every index below counts in this order, with 0 as
  // the newest.
  const newestFirst = useMemo(() => messages.toReversed(), [messages])
  const [open, setOpen] = useState<ReadonlySet<string>>(new Set())
  // One id, so copying another message moves the check mark there.
  const [copied, setCopied] = useState<string | null>(null)
  const listRef = useRef<HTMLDivElement>(null)
  const [top, setTop] = useState(0)
  // What stands above the list changes its height with the figures.
  useLayoutEffect(() => {
    // Adding `scrollTop` makes the offset independent of how far one has scrolled: a list at 500,
    // a scroller at 100 and 300 scrolled give 700. An unchanged result causes no further drawing.
    if (listRef.current && scroller)
      setTop(listRef.current.getBoundingClientRect().top - scroller.getBoundingClientRect().top + scroller.scrollTop)
  }, [scroller, messages])
  // oxlint-disable-next-line react/incompatible-library -- its answers are only read while drawing
  const list = useVirtualizer({
    count: newestFirst.length,
    getScrollElement: () => scroller,
    estimateSize: () => rowHeight,
    // Heights are remembered by key. With the index as key, a new message at the top would hand
    // each row the height of its neighbour.
    getItemKey: (index) => newestFirst[index]!.info.id,
    scrollMargin: top,
    overscan: 8,
  })
  // Copies the full record, including the file data that the tree on screen shortens. The mark is
  // set only if copying succeeded.
  const copy = async (message: MessageWithParts) => {
    if (await copyText(JSON.stringify(message, null, 2))) setCopied(message.info.id)
  }
  // `start` counts from the scroller's content, but rows are placed within the list: with an
  // offset of 700, a row starting at 764 goes to 64. `measureElement` reads `data-index` to know
  // which row it has measured.
  return (
    <div ref={listRef} role="list" className="relative -mx-2" style={{ height: list.getTotalSize() }} onKeyDown={moveThroughRows}>
      {list.getVirtualItems().map(({ key, index, start }) => {
        const message = newestFirst[index]!
        const { id } = message.info
        return (
          <div
            key={key}
            ref={list.measureElement}
            data-index={index}
            role="listitem"
            className="absolute inset-x-0"
            style={{ top: start - top }}
          >
            <ContextMessageRow
              message={message}
              isOpen={open.has(id)}
              isCopied={copied === id}
              onToggle={() => setOpen(toggleSetMember(open, id))}
              onCopy={() => void copy(message)}
            />
          </div>
        )
      })}
    </div>
  )
}

/**
 * Partial on purpose: a role without an entry, such as `synthetic`, gets the label for others.
 */
const roleKeys: { [Role in MessageRecord['role']]?: TranslationKey } = {
  user: 'contextSidebar.role.user',
  assistant: 'contextSidebar.role.assistant',
  compaction: 'contextSidebar.role.compaction',
  shell: 'contextSidebar.role.shell',
}

type ContextMessageRowProps = {
  message: MessageWithParts
  isOpen: boolean
  isCopied: boolean
  onToggle: () => void
  onCopy: () => void
}

function ContextMessageRow({ message, isOpen, isCopied, onToggle, onCopy }: ContextMessageRowProps) {
  const { t } = useI18n()
  const { compact } = useFormats()
  const clock = useUIStore((state) => state.timeFormatPreference)
  const { info } = message
  const tokens = info.role === 'assistant' ? info.tokens : undefined
  // All that the model read, cached or not: 1,200 new, 80,000 from the cache and 3,000 written to
  // it make 84,200. It is undefined without tokens, and the check below compares with undefined so
  // that a 0 still shows.
  const read = tokens && tokens.input + tokens.cache.read + tokens.cache.write
  // The raw record is mounted only while the row is open, so closed rows cost no JSON work.
  return (
    <>
      <button
        type="button"
        data-row-main
        aria-expanded={isOpen}
        className="flex min-h-8 w-full items-center gap-2 rounded-md px-2 text-start hover:bg-hover active:bg-active pointer-coarse:min-h-touch"
        onClick={onToggle}
      >
        <Icon name={isOpen ? 'arrow-down-s' : 'arrow-right-s'} className="size-3.5 shrink-0 text-muted-foreground rtl:-scale-x-100" />
        <span className="w-20 shrink-0 truncate font-medium">{t(roleKeys[info.role] ?? 'contextSidebar.role.other')}</span>
        <bdi className="min-w-0 grow truncate text-muted-foreground">{summarizeMessage(message) || '—'}</bdi>
        {tokens && read !== undefined && (
          <span className="hidden shrink-0 text-meta text-muted-foreground tabular-nums @sm:inline">
            {t('contextSidebar.messages.tokens', { input: compact(read), output: compact(tokens.output + tokens.reasoning) })}
          </span>
        )}
        <span className="shrink-0 text-meta text-faint-foreground tabular-nums">{formatMessageTime(info.time.created, clock)}</span>
      </button>
      {isOpen && <RawMessage message={message} isCopied={isCopied} onCopy={onCopy} />}
    </>
  )
}

function RawMessage({ message, isCopied, onCopy }: Pick<ContextMessageRowProps, 'message' | 'isCopied' | 'onCopy'>) {
  const { t } = useI18n()
  // Strings that start with `data:` and exceed 100 characters are cut to 60 for the tree. This
  // copies the whole record through JSON, so it is done once per message object.
  const data = useMemo(() => withoutData(message), [message])
  return (
    <div className="relative mx-2 mb-2 rounded-md border bg-code-background">
      <JsonTree data={data} maxHeight="26rem" className="py-1.5 pe-8" />
      <IconButton
        icon={isCopied ? 'check' : 'file-copy'}
        label={t(isCopied ? 'contextSidebar.actions.copied' : 'contextSidebar.actions.copyJson')}
        className="absolute end-1 top-1"
        onClick={onCopy}
      />
    </div>
  )
}
