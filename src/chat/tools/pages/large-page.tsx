/*
 * Shows one page in a dialog, with its title above and its frame filling the rest. The frame opens
 * at the height last known for the part and then follows what the page reports. The state of the
 * tool call is looked up again in the synced messages, so the page learns when its answer is no
 * longer awaited. Escape pressed inside the frame closes the dialog through the same callback as
 * the dialog itself.
 */
import { useMemo, useState } from 'react'
import type { ToolPart } from '../../../runtime/opencode/records'
import { getHtmlQuestionCardState, type HtmlQuestionAsk } from '../../../runtime/opencode/tool-calls/html-question-card'
import { getDirectoryForSession } from '../../../sessions/directories/session-directory'
import { usePartsByMessageIds } from '../../../sync/message-hooks'
import { Dialog, DialogContent, DialogTitle } from '../../../ui/dialogs/dialog'
import type { ChatDialogProps } from '../dialog/chat-dialog'
import { HtmlRenderFrame } from './html-render-frame'
import { knownPageHeight } from './page-heights'
import { usePageAnswer } from './use-page-answer'

type LargePageProps = ChatDialogProps & { part: ToolPart; html: string; title: string }

/** A page of the agent in front of everything. */
export function LargePage({ open, onOpenChange, ...page }: LargePageProps) {
  return (
    <Dialog open={open} onOpenChange={(isOpen) => onOpenChange(isOpen)}>
      <DialogContent className="max-w-6xl gap-0 overflow-hidden p-0">
        <DialogTitle className="shrink-0 truncate border-b py-4 ps-4! pe-12">
          <bdi>{page.title}</bdi>
        </DialogTitle>
        <LargeFrame {...page} onEscape={() => onOpenChange(false)} />
      </DialogContent>
    </Dialog>
  )
}

/** As tall as the page, up to what the window has. */
function LargeFrame({ part, html, title, onEscape }: Omit<LargePageProps, keyof ChatDialogProps> & { onEscape(): void }) {
  // Read once, on the first render: 240 if no height is stored for the part. Later reports stay in
  // this component and skip the 48 to 1200 clamp that the stored heights get.
  const [height, setHeight] = useState(() => knownPageHeight(part.id))
  const { answerState, onSubmit } = usePageAnswer(part, useCurrentAsk(part))
  return (
    <HtmlRenderFrame
      {...{ html, title, answerState, onSubmit, onEscape }}
      contained
      className="min-h-0 w-full"
      style={{ height }}
      onContentHeight={(reported) => setHeight(Math.ceil(reported))}
    />
  )
}

/** The call may end while its page is shown here. */
function useCurrentAsk({ id, sessionID, messageID, tool, state }: ToolPart): HtmlQuestionAsk {
  const messageIds = useMemo(() => [messageID], [messageID])
  const [directory] = useState(() => getDirectoryForSession(sessionID))
  // Falls back to the state passed in when the part is not found among the synced ones.
  const current = usePartsByMessageIds(messageIds, directory)[messageID]?.find((part) => part.id === id)
  return getHtmlQuestionCardState(tool, current?.type === 'tool' ? current.state : state)?.ask ?? { kind: 'show' }
}
