/*
 * Turns the parts of one answer into React rows, in the order of the parts. A drawing function
 * gives a row or null for each part it is handed, and the loop below it sorts what comes back into
 * rows that fold and rows that stay. Three contexts from further up steer this: how many activity
 * rows to leave out at the start, whether this message's beginning folds, and which calls must not
 * be drawn here.
 */
import { type ReactNode, useContext, useState } from 'react'
import type { PartRecord } from '../../../runtime/opencode/records'
import { useUIStore } from '../../../shell/ui-store'
import type { ShowToolPopup } from '../../tools/popup'
import { isToolPartShown } from '../../tools/tool-placement'
import { countFoldedParts, isActivityRow } from '../activity/activity-rows'
import { ActivityPageIdsContext, ActivityRowSkipContext, FinalAnswerActivityContext } from '../activity/activity-scope'
import { ActivityDivider, CollapsibleLiveActivity } from '../activity/collapsible-live-activity'
import { isHiddenPart } from '../message-parts'
import { AssistantTextPart, ReasoningPart } from './text-parts'
import { ToolRow } from './tool-row'

type AssistantRowsProps = { messageId: string; parts: readonly PartRecord[]; isStreaming: boolean; onShowPopup?: ShowToolPopup }

/** The parts of an answer in their order. What a turn's final answer begins with, up to its first text, folds away with the turn's activity. */
export function AssistantRows({ messageId, parts, isStreaming, onShowPopup }: AssistantRowsProps) {
  const showsThoughts = useUIStore((state) => state.showReasoningTraces)
  const foldsThoughts = useUIStore((state) => state.collapsibleThinkingBlocks)
  const skip = useContext(ActivityRowSkipContext)
  const final = useContext(FinalAnswerActivityContext)
  const pageIds = useContext(ActivityPageIdsContext)
  // The count at the first render, kept for the life of the component. A part at or beyond it
  // arrived later: mounted with 3 parts, indexes 0 to 2 are old and index 3 is drawn as new.
  const [partsAtFirst] = useState(parts.length)

  const drawPart = (part: PartRecord, index: number): ReactNode => {
    if (part.type === 'tool') {
      if (!isToolPartShown(part) || pageIds.has(part.id)) return null
      return <ToolRow key={part.id} part={part} isNew={index >= partsAtFirst} onShowPopup={onShowPopup} />
    }
    if ((part.type !== 'text' && part.type !== 'reasoning') || isHiddenPart(part)) return null
    if (part.type === 'reasoning' && !showsThoughts) return null
    // Both are needed: once a part has its end time it no longer grows, even while later parts of
    // the same message still stream.
    const isGrowing = isStreaming && part.time.end === undefined
    if (part.type === 'reasoning' && foldsThoughts) return <ReasoningPart key={part.id} part={part} isStreaming={isGrowing} />
    return (
      <div
        key={part.id}
        data-message-text-export-source={part.type === 'text' || undefined}
        data-reasoning-message-id={part.type === 'reasoning' ? messageId : undefined}
        className="py-1.5"
      >
        <AssistantTextPart part={part} isStreaming={isGrowing} onShowPopup={onShowPopup} />
      </div>
    )
  }

  // The context names one message, so other messages below the same provider fold nothing.
  const folded = final?.messageId === messageId ? final : null
  const foldedParts = folded ? countFoldedParts(parts) : 0
  const foldedRows: ReactNode[] = []
  const rows: ReactNode[] = []
  // Counts down on activity rows alone. With 2 to skip, a part of another kind in between is still
  // drawn and leaves the count as it is.
  let rowsToSkip = skip?.messageId === messageId ? skip.rows : 0
  for (const [index, part] of parts.entries()) {
    if (rowsToSkip > 0 && isActivityRow(part, showsThoughts)) {
      rowsToSkip--
      continue
    }
    const row = drawPart(part, index)
    // The index is the place in `parts`, not among the drawn rows, so hidden parts count towards
    // the fold: with 3 folded parts of which one draws null, 2 rows fold.
    if (row) (index < foldedParts ? foldedRows : rows).push(row)
  }
  // Without a drawn row to fold there is no block either, so an empty one never appears.
  if (!folded || foldedRows.length === 0) return rows

  // In one list, whether something folds or not: a text that stays is the same element, with the reader's place and selection in it.
  return [
    <CollapsibleLiveActivity
      key="activity"
      id={folded.contentId}
      expanded={folded.expanded}
      animateOnMount={folded.animateCollapse}
      closesByItself={folded.animateCollapse}
    >
      {foldedRows}
      {/* Work that the turn's end folds away never had one. */}
      {rows.length > 0 && (folded.expanded || !folded.animateCollapse) && <ActivityDivider />}
    </CollapsibleLiveActivity>,
    ...rows,
  ]
}
