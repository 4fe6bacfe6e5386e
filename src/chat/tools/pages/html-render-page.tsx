import { lazy, memo, Suspense } from 'react'
import { getHtmlQuestionCardState } from '../../../runtime/opencode/tool-calls/html-question-card'
import type { ToolPart } from '../../../runtime/opencode/records'
import { StaticToolRow } from '../static-tool-row'
// `last-key` must have been listening before the first page comes.
import '../../../ui/last-key'
import { knownPageHeight } from './page-heights'

const HtmlRenderCard = lazy(async () => ({ default: (await import('./html-render-card')).HtmlRenderCard }))

/** A page that the agent has drawn, or the line that says why it could not. */
export const HtmlRenderPage = memo(function HtmlRenderPage({ part }: { part: ToolPart }) {
  const card = getHtmlQuestionCardState(part.tool, part.state)
  if (!card) return part.state.status === 'error' ? <StaticToolRow part={part} /> : null
  return (
    <Suspense fallback={<div className="-mx-2 my-2 box-content rounded-lg border" style={{ height: knownPageHeight(part.id) }} />}>
      <HtmlRenderCard key={part.id} part={part} {...card} />
    </Suspense>
  )
})
