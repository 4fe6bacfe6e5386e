/*
 * Shows messages that are on their way to the agent below the transcript, until the outbox moves
 * them on. The hook picks those of one session from the outbox store, and each gets a faded bubble
 * with the reason for its wait. The bubble holds itself back for a short delay, so that quick
 * messages don't flicker.
 */
import { useEffect, useMemo, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { formatList } from '../../i18n/format-list'
import { useI18n } from '../../i18n/i18n-provider'
import { splitSlashInput } from '../../lib/slash-input'
import type { PartRecord } from '../../runtime/opencode/records'
import type { AttachedFile } from '../../sessions/attachments/attached-file'
import { useSessionMoving } from '../../sessions/operations/session-move-store'
import { mergeClassNames } from '../../ui/class-names'
import { LinkButton } from '../../ui/link-button'
import { say } from '../../ui/say'
import { hasContent } from '../composer/content/composer-content'
import { MessageFileAttachments } from '../messages/attachments/message-file-attachments'
import { renderAttachmentReferences } from '../messages/user/mention-chips'
import { queuedMessagePreview } from '../strips/queued-message-preview'
import { listLoading } from './loading-parts'
import { type OutgoingMessage, takeBackMessage, useOutbox } from './outbox'

/** Most messages are in the transcript sooner. */
const noticeDelay = 300

/** Prompts that have left the composer of this session and are not in its transcript yet. One that is still queued shows in the queue. */
export function useWaitingMessages(sessionId: string): readonly OutgoingMessage[] {
  // `filter` builds a new array on each call. `useShallow` compares the entries instead, without
  // which each store change would render again.
  return useOutbox(
    useShallow((state) =>
      state.messages.filter(({ road, state: step, target, content, taken }) => {
        const isUnderWay = road === 'agent' && (step === 'waiting' || step === 'leaving')
        // A message without content of its own still counts if it has taken queued ones along.
        return isUnderWay && target.identity.sessionId === sessionId && (hasContent(content) || taken.length > 0)
      }),
    ),
  )
}

export function WaitingMessages({ sessionId }: { sessionId: string }) {
  const messages = useWaitingMessages(sessionId)
  const isMoving = useSessionMoving(sessionId)
  return messages.map((message) => <WaitingMessage key={message.id} message={message} isMoving={isMoving} />)
}

function WaitingMessage({ message: { id, state, content, taken }, isMoving }: { message: OutgoingMessage; isMoving: boolean }) {
  const { t } = useI18n()
  const [isDue, setDue] = useState(false)
  // Runs once per message, as the list is keyed by id. A message gone after 200 ms clears its
  // timer and never shows a notice.
  useEffect(() => {
    const timer = setTimeout(() => setDue(true), noticeDelay)
    return () => clearTimeout(timer)
  }, [])
  const files = useMemo(() => content.attachments.map(toFilePart), [content.attachments])
  const names = content.attachments.map(({ filename }) => filename)
  // Own content goes first. Without it, the previews of the taken messages stand here, one to a
  // line.
  const text = hasContent(content) ? content.text : taken.map(queuedMessagePreview).join('\n')
  const loading = listLoading(content)
  const waiting = t(isMoving ? 'sessions.sidebar.session.moveToWorktree.tooltipMoving' : 'chat.outbox.waiting')
  // Files still loading outrank a session move, and that outranks plain waiting.
  const reason = loading.length > 0 ? t('chat.outbox.waitingForFiles', { names: formatList(loading) }) : waiting
  // Spoken only once the notice is due, and again when the reason changes, for instance when the
  // last file has loaded.
  useEffect(() => {
    if (isDue) say(reason)
  }, [isDue, reason])
  // Nothing else stands for a command yet.
  if (!isDue && !splitSlashInput(content.text)) return null
  // Before the delay is over only a slash command gets this far. Its notice line is invisible but
  // takes up its space, so nothing jumps when it appears. The text is cut to 2000 characters
  // before mentions are rendered, since six lines show at most. Taking back is offered only while
  // waiting, no longer once the message is leaving.
  return (
    <div role="article" aria-label={t('chat.outbox.waiting')} className="chat-message-column flex flex-col items-end pt-2 pb-4">
      <div className="mv-prompt flex max-w-[85%] flex-col gap-1.5 rounded-[14px] rounded-ee-sm bg-chat-user-message px-3.5 py-2.5 opacity-60">
        <MessageFileAttachments files={files} className="py-0.5" />
        {text.trim() && (
          <p dir="auto" className="line-clamp-6 wrap-anywhere whitespace-pre-wrap">
            {renderAttachmentReferences(text.slice(0, 2000), names, id)}
          </p>
        )}
      </div>
      <span className={mergeClassNames('mt-1 flex gap-2 text-meta text-muted-foreground', !isDue && 'invisible')}>
        {reason}
        {state === 'waiting' && <LinkButton onClick={() => takeBackMessage(id)}>{t('chat.outbox.takeBack')}</LinkButton>}
      </span>
    </div>
  )
}

/**
 * Puts an attachment into the shape of a transcript part, so that the transcript's own component
 * can draw it. Without a URL it passes as a plain binary file, not as a picture that has nothing
 * to load.
 */
function toFilePart({ id, filename, mimeType, dataUrl: url }: AttachedFile): PartRecord {
  // Of a picture that is still being converted there is only the name.
  return { id, sessionID: '', messageID: '', type: 'file', mime: url ? mimeType : 'application/octet-stream', url, filename }
}
