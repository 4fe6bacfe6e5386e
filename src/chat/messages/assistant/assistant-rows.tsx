import { type ReactNode, useContext, useState } from 'react'
import type { PartRecord } from '../../../runtime/opencode/records'
import { useUIStore } from '../../../shell/ui-store'
import type { ShowToolPopup } from '../../tools/popup'
import { isToolPartShown } from '../../tools/tool-placement'
import { isActivityRow } from '../activity/activity-rows'
import { ActivityPageIdsContext, ActivityRowSkipContext, FinalAnswerActivityContext } from '../activity/activity-scope'
import { CollapsibleLiveActivity } from '../activity/collapsible-live-activity'
import { isHiddenPart } from '../message-parts'
import { AssistantTextPart, ReasoningPart } from './text-parts'
import { ToolRow } from './tool-row'

type AssistantRowsProps = { messageId: string; parts: readonly PartRecord[]; isStreaming: boolean; onShowPopup?: ShowToolPopup }

const divider = <div aria-hidden="true" className="py-2"><div className="h-px bg-(--chat-divider)" /></div>

/** The parts of an answer, one below the other. Of a turn's final answer, all but the text folds away with the turn's activity. */
export function AssistantRows({ messageId, parts, isStreaming, onShowPopup }: AssistantRowsProps) {
  const showsThoughts = useUIStore((state) => state.showReasoningTraces)
  const foldsThoughts = useUIStore((state) => state.collapsibleThinkingBlocks)
  const skip = useContext(ActivityRowSkipContext)
  const final = useContext(FinalAnswerActivityContext)
  const pageIds = useContext(ActivityPageIdsContext)
  const [partsAtFirst] = useState(parts.length)

  const drawPart = (part: PartRecord, index: number): ReactNode => {
    if (part.type === 'tool') {
      if (!isToolPartShown(part) || pageIds.has(part.id)) return null
      return <ToolRow key={part.id} part={part} isNew={index >= partsAtFirst} onShowPopup={onShowPopup} />
    }
    if ((part.type !== 'text' && part.type !== 'reasoning') || isHiddenPart(part)) return null
    if (part.type === 'reasoning' && !showsThoughts) return null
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

  const folded = final?.messageId === messageId ? final : null
  const activity: ReactNode[] = []
  const main: ReactNode[] = []
  let rowsToSkip = skip?.messageId === messageId ? skip.rows : 0
  for (const [index, part] of parts.entries()) {
    if (rowsToSkip > 0 && isActivityRow(part, showsThoughts)) rowsToSkip--
    else (folded && part.type !== 'text' ? activity : main).push(drawPart(part, index))
  }

  return (
    <>
      {folded && (
        <CollapsibleLiveActivity
          id={folded.contentId}
          expanded={folded.expanded}
          animateOnMount={folded.animateCollapse && activity.some(Boolean)}
          closesByItself={folded.animateCollapse}
        >
          {activity}
          {folded.expanded && main.some(Boolean) && divider}
        </CollapsibleLiveActivity>
      )}
      {main}
    </>
  )
}
