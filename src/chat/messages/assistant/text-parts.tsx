/*
 * Draws the text of an answer and the agent's thoughts. Open text goes through the Markdown
 * renderer, unless it is complete and parses as a generated result, which gets a card instead. A
 * foldable thought goes to a collapsible trace. Both components are memoized, so a part whose
 * props stay the same is not rendered again while others stream.
 */
import { memo } from 'react'
import { countStreamMetric } from '../../../lib/stream-metrics'
import { MarkdownRenderer } from '../../../markdown/markdown-renderer'
import type { ReasoningPart as ReasoningRecord, TextPart } from '../../../runtime/opencode/records'
import { useUIStore } from '../../../shell/ui-store'
import type { ShowToolPopup } from '../../tools/popup'
import { CollapsibleTrace } from '../parts/collapsible-trace'
import { useReasoningRevealRequest } from '../parts/reasoning-reveal'
import { parseGeneratedResult } from './generated-result'
import { GeneratedResultCard } from './generated-result-card'

type AssistantTextPartProps = { part: TextPart | ReasoningRecord; isStreaming: boolean; onShowPopup?: ShowToolPopup }

/** What the agent says, or a thought that is not folded away. */
export const AssistantTextPart = memo(function AssistantTextPart({ part, isStreaming, onShowPopup }: AssistantTextPartProps) {
  countStreamMetric('ui.assistant_text_part.render')
  if (isStreaming) countStreamMetric('ui.assistant_text_part.render.streaming')
  const isFinalized = part.time.end !== undefined
  // Parsing waits for the whole text. A reply that streams in as JSON is therefore shown as
  // Markdown first and turns into the card once its end time is set.
  const result = isFinalized && !isStreaming ? parseGeneratedResult(part.text) : null
  if (result) return <GeneratedResultCard result={result} />
  return (
    <div data-streaming-reply={isStreaming && part.type === 'text' ? '' : undefined}>
      <MarkdownRenderer
        content={part.text}
        part={part}
        messageId={part.messageID}
        isAnimated={false}
        isStreaming={isStreaming}
        variant={part.type === 'text' ? 'assistant' : 'reasoning'}
        enableFileReferences={isFinalized}
        onShowPopup={onShowPopup}
      />
    </div>
  )
})

/**
 * The store decides whether the block opens by itself while it streams, and a reveal request for
 * the message reaches it from outside.
 */
export const ReasoningPart = memo(function ReasoningPart({ part, isStreaming }: { part: ReasoningRecord; isStreaming: boolean }) {
  return (
    <CollapsibleTrace
      text={part.text}
      blockId={part.id}
      isStreaming={isStreaming}
      expandWhileStreaming={useUIStore((state) => state.expandThinkingWhileStreaming)}
      reasoningMessageId={part.messageID}
      revealRequest={useReasoningRevealRequest(part.messageID)}
    />
  )
})
