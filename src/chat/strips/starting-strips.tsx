import { useEffect, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { useI18n } from '../../i18n/i18n-provider'
import { StripButton } from '../../kit/panels/strip-parts'
import { StripRow } from '../../kit/panels/strip-row'
import { draftKey } from '../../sessions/drafts/composer-drafts'
import { useChatContentPlace } from '../../sessions/drafts/content-place'
import { Spinner } from '../../ui/spinner'
import { useHasContent } from '../composer/content/use-has-content'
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

function StartingStrip({ message: { id, sentAt, content, target } }: { message: OutgoingMessage }) {
  const { t } = useI18n()
  const shown = useChatContentPlace()
  // Until its worktree is there both are written in the same folder, which keeps one text: they would become one message.
  const isInItsPlace = useHasContent(shown) && draftKey(shown.identity) === draftKey(target.identity)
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
      {!isInItsPlace && (
        <StripButton className="ms-auto" onClick={() => returnToStartingDraft(id)}>
          {t('common.open')}
        </StripButton>
      )}
    </StripRow>
  )
}
