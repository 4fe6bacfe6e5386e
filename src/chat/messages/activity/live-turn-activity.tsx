import { Fragment, useId, useMemo, useRef, useState } from 'react'
import type { MessageWithParts, ToolPart } from '../../../runtime/opencode/records'
import { useUIStore } from '../../../shell/ui-store'
import { TurnMessageWindow } from '../../transcript/list/turn-message-window'
import { fullTurnWindow, useTurnWindowRanges, windowAround } from '../../transcript/list/turn-window-ranges'
import type { TranscriptScroller } from '../../transcript/scroll/transcript-scroller'
import type { RenderMessage } from '../../transcript/turns/turn-types'
import { isPagePart, ToolRow } from '../assistant/tool-row'
import { MessageColumnWrapper } from '../message-column'
import { ActivityHeader } from './activity-header'
import { applyRowBudget, countFoldedParts, findFinalAnswer, isActivityRow, mayBecomeFinalAnswer } from './activity-rows'
import { ActivityScope } from './activity-scope'
import { summarizeTurnActivity } from './activity-summary'
import { countPlans, withoutOldPlans } from './current-plan'
import { ActivityDivider, CollapsibleLiveActivity } from './collapsible-live-activity'
import { useLiveTailShift } from './use-live-tail-shift'
import { useHeldRows, useTailReader } from './use-tail-reader'

type LiveTurnActivityProps = {
  scroller: TranscriptScroller
  turnId: string
  messages: readonly MessageWithParts[]
  /** A later turn has an answer, so this one is over even without a final one. */
  hasLaterAssistant: boolean
  /** Nobody works on it any more. */
  isOver: boolean
  expanded: boolean
  onToggle(): void
  renderMessage: RenderMessage
}

/** A turn's work as one group: its last rows while it runs, one line once it has its answer. */
export function LiveTurnActivity(props: LiveTurnActivityProps) {
  const { scroller, turnId, messages, hasLaterAssistant, isOver, expanded, onToggle, renderMessage } = props
  const regionId = useId()
  const contentId = useId()
  const contentRef = useRef<HTMLDivElement>(null)
  const ranges = useTurnWindowRanges()
  const showsThoughts = useUIStore((state) => state.showReasoningTraces)

  /** While somebody reads among the rows no more of them leave, and the end of the turn folds none away. */
  const [held, hold] = useHeldRows(turnId)
  const assistantMessages = useMemo(() => withoutOldPlans(messages, held?.plans), [messages, held?.plans])

  const final = findFinalAnswer(assistantMessages, isOver)
  const isSettled = final !== undefined || hasLaterAssistant
  const [wasSettledAtFirst] = useState(isSettled)
  const [isNew] = useState(!isSettled && assistantMessages.length === 1)
  const summary = useMemo(() => (isSettled ? summarizeTurnActivity(assistantMessages) : null), [isSettled, assistantMessages])

  /** Until the reader has left it. */
  const isLeftOpen = isSettled && !expanded && held !== null
  const isOpen = expanded || held !== null

  // What was open after the end closes with the rows that it had.
  const openHidden = expanded ? 0 : held?.hidden
  const [lastHidden, setLastHidden] = useState<number>()
  if (isSettled && openHidden !== undefined && openHidden !== lastHidden) setLastHidden(openHidden)
  const wasOpen = isSettled && lastHidden !== undefined
  const animateCollapse = !wasSettledAtFirst && !wasOpen

  const activity = final ? assistantMessages.slice(0, -1) : assistantMessages
  const { hiddenMessages, skippedRows, hiddenRows } = applyRowBudget(activity, showsThoughts, {
    hidden: openHidden ?? (wasOpen ? lastHidden : undefined),
  })
  const shown = activity.slice(hiddenMessages)
  const pages = assistantMessages.flatMap(({ parts }) => parts.filter((part): part is ToolPart => isPagePart(part)))
  const finalFolds = final?.parts.slice(0, countFoldedParts(final.parts)).some((part) => isActivityRow(part, showsThoughts))
  const foldedCount = final ? shown.length : countFolded(shown, pages, isSettled)
  useLiveTailShift(contentRef, hiddenRows, foldedCount, !isSettled && !isOpen)
  const noteClick = useTailReader(scroller, contentRef, !expanded && (!isSettled || isLeftOpen), (isRead) => {
    hold(isRead ? (held ?? { hidden: hiddenRows, plans: countPlans(messages) }) : null)
  })

  const toggle = () => {
    if (isLeftOpen) return hold(null)
    if (!expanded) ranges?.setRange(turnId, windowAround(0, activity.length))
    else if (!isSettled) ranges?.setRange(turnId, fullTurnWindow)
    hold(null)
    onToggle()
  }

  return (
    <div data-live-turn-activity={turnId}>
      {(!final || finalFolds || activity.length > 0) && (
        <ActivityHeader
          {...{ summary, hiddenRows, isNew }}
          expanded={expanded || isLeftOpen}
          controls={finalFolds ? `${regionId} ${contentId}` : regionId}
          onToggle={toggle}
        />
      )}
      <ActivityScope
        {...{ skippedRows, contentId, animateCollapse }}
        expanded={isOpen}
        firstMessageId={shown[0]?.info.id}
        finalMessageId={final?.info.id}
        pageIds={pages.map(({ id }) => id).join('\n')}
      >
        <CollapsibleLiveActivity id={regionId} expanded={isOpen || !isSettled} closesByItself={!wasOpen}>
          <div className="overflow-y-clip">
            <div ref={contentRef} onClickCapture={noteClick}>
              <TurnMessageWindow turnId={turnId} messages={shown.slice(0, foldedCount)} renderMessage={renderMessage} />
            </div>
          </div>
          {/* An answer that begins with work of its own has the line below that. */}
          {final && !finalFolds && activity.length > 0 && (isOpen || !animateCollapse) && (
            <MessageColumnWrapper>
              <ActivityDivider />
            </MessageColumnWrapper>
          )}
        </CollapsibleLiveActivity>
        {/* Pages keep their place when the turn ends: a frame that is moved loads anew. */}
        {pages.map((part) => (
          <MessageColumnWrapper key={part.id} className="py-1.5">
            <ToolRow part={part} />
          </MessageColumnWrapper>
        ))}
        {(final ? [final] : shown.slice(foldedCount)).map((message) => (
          <Fragment key={message.info.id}>{renderMessage(message)}</Fragment>
        ))}
      </ActivityScope>
    </div>
  )
}

/**
 * How many messages lie in the region that folds. Those after a page stand below it; so does a text that may be the answer,
 * which then is where it will stay, with the reader's place and selection in it.
 */
function countFolded(messages: readonly MessageWithParts[], pages: readonly ToolPart[], isSettled: boolean): number {
  const lastPage = pages.at(-1)
  if (lastPage) return messages.findIndex(({ info }) => info.id === lastPage.messageID) + 1
  const last = messages.at(-1)
  return messages.length - Number(!isSettled && last !== undefined && mayBecomeFinalAnswer(last))
}
