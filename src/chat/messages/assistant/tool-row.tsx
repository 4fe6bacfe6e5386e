/*
 * Picks the view for one tool call: a page the agent made, an expandable card or a single static
 * line. Whether a card is open is kept outside the component under a key of message and part.
 */
import { memo, useState } from 'react'
import { isRenderedPageTool } from '../../../lib/tool-names'
import type { PartRecord, ToolPart } from '../../../runtime/opencode/records'
import { getHtmlQuestionCardState } from '../../../runtime/opencode/tool-calls/html-question-card'
import { useUIStore } from '../../../shell/ui-store'
import { ToolPartView } from '../../tools/card/tool-part-view'
import { HtmlRenderPage } from '../../tools/pages/html-render-page'
import type { ShowToolPopup } from '../../tools/popup'
import { StaticToolRow } from '../../tools/static-tool-row'
import { hasExpandableToolCard } from '../../tools/tool-placement'
import { RevealText } from '../parts/reveal-text'
import { useRememberedChoice } from '../parts/use-remembered-choice'
import { useAlwaysShowActions } from '../use-always-show-actions'

/** A call by which the agent shows a page of its own. */
export function isPagePart(part: PartRecord): boolean {
  // The tool's name is not enough: the call's state must also yield a card state, so a call may
  // become a page during its run.
  return part.type === 'tool' && isRenderedPageTool(part.tool) && getHtmlQuestionCardState(part.tool, part.state) !== null
}

type ToolRowProps = { part: ToolPart; isNew?: boolean; onShowPopup?: ShowToolPopup }

/** A call as the view that fits its tool: a page, a card or one line. */
export const ToolRow = memo(function ToolRow({ part, isNew = false, onShowPopup }: ToolRowProps) {
  const [choice, choose] = useRememberedChoice(`${part.messageID}/${part.id}`)
  const isExpanded = choice ?? false
  // Fixed at the mount, so a later change of `isNew` neither starts nor stops the reveal.
  const [animates] = useState(isNew)
  const isMobile = useUIStore((state) => state.isMobile)
  const alwaysShowActions = useAlwaysShowActions()
  // Stays below the hooks: a call can turn into a page between two renders, and React needs the
  // same hooks in both.
  if (isPagePart(part)) return <HtmlRenderPage part={part} />
  return (
    <RevealText animate={animates}>
      {hasExpandableToolCard(part.tool) ? (
        <ToolPartView
          {...{ part, isExpanded, isMobile, alwaysShowActions, onShowPopup }}
          animateTailText={animates}
          onToggle={() => choose(!isExpanded)}
        />
      ) : (
        <StaticToolRow part={part} animateTailText={animates} onShowPopup={onShowPopup} />
      )}
    </RevealText>
  )
})
