/*
 * Renders one attachment of a prompt in two forms. While the message is collapsed it is a single
 * line that is itself a button, and pressing it asks the parent to expand the whole message.
 * Otherwise it shows a heading, an excerpt of the attached text and the user's comment, in which
 * attachment names become chips. The excerpt keeps its own open state, separate from that of the
 * message.
 */
import { type KeyboardEvent, useRef, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { mergeClassNames } from '../../../ui/class-names'
import { Icon } from '../../../ui/icons/icon'
import { IconButton } from '../../../ui/icon-button'
import { contextPartLabel, contextPartPreviewText, contextPayloadIcon } from '../../context/context-labels'
import type { ExcerptPayload } from '../../context/context-payload'
import { useContextMarkPublisher } from '../../quotes/context-marks'
import { quoteAnchorFromText } from '../../../kit/quotes/quote-anchor'
import { renderAttachmentReferences } from './mention-chips'
import { useTruncation } from './use-truncation'

type ContextPayloadBlockProps = {
  payload: ExcerptPayload
  /** The whole message is collapsed. */
  collapsed: boolean
  onExpand(): void
  attachmentFilenames: readonly string[]
}

const edge = 'border-s-2 border-border-strong ps-2'

/** Something that was attached to a prompt: where it comes from, what it says and what the user says about it. */
export function ContextPayloadBlock({ payload, collapsed, onExpand, attachmentFilenames }: ContextPayloadBlockProps) {
  const { t } = useI18n()
  const publisher = useContextMarkPublisher()
  const summary = contextPartLabel(payload, t)
  // The identity function hands the file label through as it is. A payload with neither a file
  // label nor a page address gets no tooltip.
  const title = 'fileLabel' in payload ? contextPartLabel(payload, t, (label) => label) : 'pageUrl' in payload ? payload.pageUrl : undefined
  // A comment of nothing but spaces becomes empty here, and both forms then leave it out.
  const comment = 'text' in payload ? payload.text.trim() : ''
  const body = contextPartPreviewText(payload)
  const icon = <Icon name={contextPayloadIcon(payload)} className="size-3.5" />

  if (collapsed) {
    return (
      <button
        type="button"
        title={title}
        aria-expanded={false}
        className={`${edge} flex h-5.5 max-w-full items-center gap-1.5 self-start text-ui text-muted-foreground hover:text-foreground`}
        onClick={onExpand}
      >
        {icon}
        <span className="truncate">
          <bdi>{summary}</bdi>
          {comment && (
            <>
              :{' '}
              <bdi data-searched-text className="text-foreground">
                {comment}
              </bdi>
            </>
          )}
        </span>
        <Icon name="arrow-down-s" className="size-3.5" />
      </button>
    )
  }

  // The copy sets `messageId` again so that its type is a present string, also inside the click
  // handler below. Quotes without a message id get no button, nor does a card that has no
  // publisher around it.
  const source = payload.kind === 'chat-quote' && payload.messageId ? { ...payload, messageId: payload.messageId } : null
  return (
    <div>
      <div title={title} className={`${edge} text-ui text-muted-foreground`}>
        <div className="flex h-5.5 items-center gap-1.5 font-medium">
          {icon}
          <bdi className="truncate">{summary}</bdi>
          {source && publisher && (
            <IconButton
              icon="arrow-up"
              label={t('chat.message.context.showQuoteSource')}
              className="size-5.5 rounded-full"
              iconClassName="size-3.5"
              onClick={() => publisher.reveal(source.messageId, source.anchor ?? quoteAnchorFromText(source.quote))}
            />
          )}
        </div>
        {body.trim() && <Excerpt text={body} isCode={['code-comment', 'terminal', 'pr-check'].includes(payload.kind)} />}
      </div>
      {comment && (
        <p data-searched-text dir="auto" className="my-1 wrap-anywhere whitespace-pre-wrap">
          {renderAttachmentReferences(comment, attachmentFilenames)}
        </p>
      )}
    </div>
  )
}

/** Four lines of it, and the rest when it is pressed. */
function Excerpt({ text, isCode }: { text: string; isCode: boolean }) {
  const ref = useRef<HTMLDivElement>(null)
  const [isWhole, setWhole] = useState(false)
  const [isCut, setCut] = useState(false)
  // Once the text is whole, measuring stops and the hook's cleanup reports false. That is why the
  // control below asks for `isCut || isWhole`: with `isCut` alone, an opened excerpt could not be
  // closed again.
  useTruncation(ref, !isWhole, setCut)
  // Dragging to select text ends in a click too, and must not fold the text away. Only an actual
  // selection gives false here; where there is no selection object the result is undefined, and
  // the toggle goes ahead.
  const toggle = () => getSelection()?.isCollapsed !== false && setWhole(!isWhole)
  // For a text that fits this is false, and spreading false adds no attributes: the box is then
  // neither focusable nor announced as a button.
  const control = (isCut || isWhole) && {
    role: 'button',
    tabIndex: 0,
    'aria-expanded': isWhole,
    onClick: toggle,
    onKeyDown(event: KeyboardEvent) {
      if (event.key !== 'Enter' && event.key !== ' ') return
      // A div has no key handling of its own, and the space bar would scroll the page.
      event.preventDefault()
      setWhole(!isWhole)
    },
  }
  return (
    <div
      ref={ref}
      dir={isCode ? 'ltr' : 'auto'}
      className={mergeClassNames(
        'wrap-anywhere whitespace-pre-wrap',
        isCode && 'font-mono text-meta leading-5',
        !isWhole && 'line-clamp-4',
        control && 'cursor-pointer',
      )}
      {...control}
    >
      {text}
    </div>
  )
}
