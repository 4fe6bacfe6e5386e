import { useEffect, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { useI18n } from '../../i18n/i18n-provider'
import { StripButton } from '../../kit/panels/strip-parts'
import { StripRow } from '../../kit/panels/strip-row'
import { Spinner } from '../../ui/spinner'
import { type OutgoingMessage, runKeyOf, useOutbox } from '../outbox/outbox'
import { returnToStartingDraft } from '../outbox/return-to-draft'
import { queuedMessagePreview } from './queued-message-preview'

/** In milliseconds. Most sessions have begun by then, and the field doesn't move for them. */
const usualStart = 3_000

/** First messages that wait for their worktree or for OpenCode, while the window shows another new session: they seemed lost. */
export function StartingStrips({ draftId }: { draftId: number | null }) {
  const messages = useOutbox(
    useShallow((state) =>
      state.messages.filter((message) => {
        const { draft, state: step } = message
        // What began out of sight shows where it was begun.
        return step === 'waiting' && draft && !draft.isUnseen && draft.draftId !== draftId && runKeyOf(message) === undefined
      }),
    ),
  )
  return messages.map((message) => <StartingStrip key={message.id} message={message} />)
}

function StartingStrip({ message: { id, sentAt, content } }: { message: OutgoingMessage }) {
  const { t } = useI18n()
  const [isLate, setLate] = useState(() => Date.now() - sentAt > usualStart)
  useEffect(() => {
    const timer = setTimeout(() => setLate(true), sentAt + usualStart - Date.now())
    return () => clearTimeout(timer)
  }, [sentAt])
  if (!isLate) return null
  return (
    <StripRow>
      <Spinner className="size-3.5" />
      <bdi className="truncate text-foreground">{queuedMessagePreview({ ...content, content: content.text })}</bdi>
      <span className="shrink-0 text-meta">{t('chat.chatInput.startingSession')}</span>
      <StripButton className="ms-auto" onClick={() => returnToStartingDraft(id)}>
        {t('common.open')}
      </StripButton>
    </StripRow>
  )
}
