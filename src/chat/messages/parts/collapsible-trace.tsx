/*
 * Draws a long text as a one-line header button with a folding Markdown body below it. Whether it
 * is open comes from three sources: the choice remembered under the block's id, a reveal request
 * that writes such a choice, and, while there is none, the streaming state. The header and the
 * rail beside the body share one toggle, so both change the same choice. The scroll area reports
 * its element back into state, which lets the growth hook attach once the body exists. Callers
 * restyle the trace through a presentation; a header without a body is drawn separately.
 */
import { type ReactNode, useId, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { summarizeMarkdown } from '../../../lib/markdown-summary'
import { MarkdownRenderer, type MarkdownVariant } from '../../../markdown/markdown-renderer'
import { mergeClassNames } from '../../../ui/class-names'
import { Icon, type IconName } from '../../../ui/icons/icon'
import { ScrollableOverlay } from '../../../ui/scrolling/scroll-area'
import { BusyDots } from './busy-dots'
import { CollapseRail } from './collapse-rail'
import { CollapsibleBlock } from './collapsible-block'
import { useFollowGrowth } from './use-follow-growth'
import { useRememberedChoice } from './use-remembered-choice'

/** Without one a trace is a thought. */
export type TracePresentation = {
  /**
   * Seen in the header. The button's label replaces its visible text for screen readers, so a
   * title that came with a presentation is also given as the description.
   */
  title: string
  icon: IconName
  iconClassName?: string
  /**
   * Names the button while the trace is closed; the collapse label takes over while it is open.
   */
  expandLabel: string
  collapseLabel: string
  markdownVariant: MarkdownVariant
  /**
   * Caps the scroll area, not the whole body: the actions are below that area and stay in view
   * while the text scrolls.
   */
  maxHeightClassName: string
}

/** For a text that is read like an answer. */
export const longTrace = { markdownVariant: 'assistant', maxHeightClassName: 'max-h-[60vh]' } as const

type CollapsibleTraceProps = {
  text: string
  /**
   * Key of the remembered choice, so it has to be the same each time the row returns and differ
   * between traces. It also goes to the Markdown renderer as the message id.
   */
  blockId: string
  isStreaming?: boolean
  /** Buttons below the text. */
  actions?: ReactNode
  /**
   * Only the default while no choice is stored; it can't reopen a trace that the user has closed.
   */
  expandWhileStreaming?: boolean
  /** Each new number but 0 opens the trace. */
  revealRequest?: number
  /**
   * Only written to the root element as a data attribute; nothing here depends on it.
   */
  reasoningMessageId?: string
  presentation?: TracePresentation
}

/** The look of a row that opens something: it lines up with the rows of tools. */
export const traceHeaderClasses =
  'group/trace -mx-1.5 flex h-7 w-[calc(100%+var(--spacing)*3)] items-center gap-2 rounded-md px-1.5 text-start text-ui ' +
  'select-none hover:bg-hover focus-visible:-outline-offset-2 active:bg-active pointer-coarse:h-touch'

/** A long text behind a header of one line. It is open while it is written, until the user decides otherwise. */
export function CollapsibleTrace(props: CollapsibleTraceProps) {
  const { text, blockId, isStreaming = false, actions, expandWhileStreaming = true, revealRequest = 0, reasoningMessageId } = props
  const { t } = useI18n()
  const bodyId = useId()
  const [choice, setChoice] = useRememberedChoice(blockId)
  // Starts at 0, so a request that is already waiting when the row mounts is still answered. With
  // request 3 the first render stores 3 and opens the trace; the user may then close it, and it
  // stays closed until a 4 arrives. Without this number each render would open it again.
  const [handledReveal, setHandledReveal] = useState(0)
  // State and not a ref: the area mounts only when the block has content, and the render that
  // follows hands the element to the effect of the growth hook.
  const [area, setArea] = useState<HTMLElement | null>(null)
  useFollowGrowth(area, isStreaming)
  // Set during render, so the trace opens without first being painted closed. The opening is
  // remembered just like a click of the user.
  if (revealRequest !== 0 && revealRequest !== handledReveal) {
    setHandledReveal(revealRequest)
    setChoice(true)
  }
  // A blank text leaves no row once it is finished, but while streaming the header with its dots
  // is already shown. The return has to stay below the hooks, whose order must not change between
  // renders.
  if (!isStreaming && !/\S/.test(text)) return null

  const look: TracePresentation = props.presentation ?? {
    title: t('chat.reasoningTrace.thinking'),
    icon: 'brain-ai-3',
    expandLabel: t('chat.reasoningTrace.expandAria'),
    collapseLabel: t('chat.reasoningTrace.collapseAria'),
    markdownVariant: 'reasoning',
    maxHeightClassName: 'max-h-80',
  }
  // A stored false counts as a choice, hence `??` and not `||`. With null the trace is open while
  // it streams and folds when the stream ends; with true it stays open after that.
  const isExpanded = choice ?? (isStreaming && expandWhileStreaming)
  // Stores the opposite of what is shown, so the first click on a trace that opened by itself
  // stores false.
  const toggle = () => setChoice(!isExpanded)
  // Needed only beside a closed, finished trace. Otherwise the text isn't summarized at all, which
  // spares that work on each streamed change.
  const summary = isStreaming || isExpanded ? '' : summarizeMarkdown(text)

  return (
    <div data-reasoning-block-id={blockId} data-reasoning-message-id={reasoningMessageId} data-status={isStreaming ? 'running' : undefined}>
      <button
        type="button"
        aria-expanded={isExpanded}
        aria-controls={bodyId}
        aria-label={isExpanded ? look.collapseLabel : look.expandLabel}
        aria-description={props.presentation?.title}
        className={traceHeaderClasses}
        onClick={toggle}
      >
        <span className="flex shrink-0 text-(--tools-icon)">
          {!isExpanded && <Icon name={look.icon} className={mergeClassNames('size-3.5 group-hover/trace:hidden', look.iconClassName)} />}
          <Icon
            name={isExpanded ? 'arrow-down-s' : 'arrow-right-s'}
            className={mergeClassNames('size-3.5', !isExpanded && 'hidden group-hover/trace:block')}
          />
        </span>
        <span className="max-w-[80%] shrink-0 truncate font-medium text-(--tools-title)">
          {look.title}
          {isStreaming && <BusyDots />}
        </span>
        {summary && (
          <bdi title={summary} className="min-w-0 truncate text-(--tools-description)">
            {summary}
          </bdi>
        )}
      </button>
      <CollapsibleBlock id={bodyId} expanded={isExpanded}>
        <div dir="auto" className="relative ms-[6px] ps-4 pt-0.5 pb-2">
          <CollapseRail onToggle={toggle} topOffset={2} bottomOffset={8} />
          <ScrollableOverlay
            ref={setArea}
            outerClassName={look.maxHeightClassName}
            {...{ useScrollShadow: true, scrollShadowSize: 36, userIntentOnly: true, disableHorizontal: true, fillContainer: false }}
            observeMutations={false}
          >
            <div>
              <MarkdownRenderer content={text} messageId={blockId} isAnimated={false} variant={look.markdownVariant} {...{ isStreaming }} />
            </div>
          </ScrollableOverlay>
          {actions && (
            <div data-message-actions="true" className="mt-2 flex gap-1">
              {actions}
            </div>
          )}
        </div>
      </CollapsibleBlock>
    </div>
  )
}

/** The header alone, where there is no text behind it. */
export function TraceTitle({ title, icon, iconClassName }: Pick<TracePresentation, 'title' | 'icon' | 'iconClassName'>) {
  return (
    <div className="flex h-7 items-center gap-2 text-ui font-medium">
      <Icon name={icon} className={mergeClassNames('size-3.5 text-(--tools-icon)', iconClassName)} />
      <span className="truncate">{title}</span>
    </div>
  )
}
