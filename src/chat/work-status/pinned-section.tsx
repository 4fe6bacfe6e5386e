/*
 * Lists the pinned messages of a session, taken from its entry in the global sessions. Each row
 * finds its own text, first among the parts that the chat holds and otherwise by a request for
 * that one message. A click on the row reveals the message in the transcript; the pin button
 * removes the pin. A row has no removed state of its own: it goes when the session's entry no
 * longer lists the pin.
 */
import { useEffect, useMemo, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { opencodeClient } from '../../runtime/opencode/client'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { setMessageContextPin } from '../../sessions/metadata/message-context-pin'
import { hideFloatingWorkStatus } from '../../shell/work-status-view'
import { type ObligatoryMessage, readContextObligatoryMessages } from '../../sync/messages/obligatory-messages'
import { usePartsByMessageIds, useSessionRenderable } from '../../sync/message-hooks'
import { IconButton } from '../../ui/icon-button'
import { Spinner } from '../../ui/spinner'
import { toast } from '../../ui/toast'
import { messageTextOfParts } from '../context/plain-text'
import { revealingMessageStore, revealSessionMessage } from '../transcript/reveal-message'
import { WorkStatusRow, WorkStatusSection } from '../../kit/panels/panel-parts'
import type { SectionProps } from './section-props'

/** The messages that the agent keeps in mind when the conversation is compacted. */
export function PinnedSection(props: SectionProps) {
  const { t } = useI18n()
  const session = useGlobalSessions(({ entityById }) => entityById.get(props.sessionId))
  const pins = readContextObligatoryMessages(session)
  // Without pins the heading is left out too.
  if (pins.length === 0) return null
  return (
    <WorkStatusSection title={t('chat.workStatus.section.pinned')}>
      {pins.map((pin) => (
        <PinRow key={pin.id} pin={pin} {...props} />
      ))}
    </WorkStatusSection>
  )
}

function PinRow({ pin, sessionId, directory }: SectionProps & { pin: ObligatoryMessage }) {
  const { t } = useI18n()
  const [isBusy, setBusy] = useState(false)
  const text = useMessageText(pin.id, { sessionId, directory })
  // The store holds the message that is being looked for, so the spinner is on the row of that
  // message, also when the request came from elsewhere.
  const isRevealing = revealingMessageStore(({ request }) => request?.messageId === pin.id)

  // Only a failure unlocks the button again. After a success it stays locked until the row goes,
  // so the same pin can't be removed twice.
  const unpin = async () => {
    setBusy(true)
    try {
      await setMessageContextPin(sessionId, directory, pin, false)
    } catch (error) {
      console.error('Failed to unpin a message:', error)
      toast.error(t('chat.workStatus.pinned.unpinFailed'))
      setBusy(false)
    }
  }
  const reveal = () => {
    hideFloatingWorkStatus()
    revealSessionMessage(sessionId, pin.id)
  }
  // The label tells three outcomes apart: null is a message that couldn't be read, an empty string
  // one without text, and undefined, which is passed on as it is, one that is still awaited.
  return (
    <WorkStatusRow
      leading={
        <IconButton
          icon="pushpin-2-fill"
          label={t('chat.workStatus.pinned.unpin')}
          disabled={isBusy}
          className="relative -mx-1 size-6 text-primary"
          iconClassName="size-3.5"
          onClick={() => void unpin()}
        />
      }
      isMuted
      label={text === null ? t('chat.workStatus.pinned.unavailable') : text === '' ? t('chat.workStatus.pinned.withoutText') : text}
      value={isRevealing ? <Spinner /> : undefined}
      onClick={reveal}
      actionLabel={t('chat.workStatus.pinned.reveal')}
    />
  )
}

/** Undefined until it is there; null when it can't be read. Messages that the chat doesn't hold are asked for one by one. */
function useMessageText(messageId: string, { sessionId, directory }: SectionProps): string | null | undefined {
  // Keeps the same array between renders, so the hook below doesn't get a new list each time.
  const ids = useMemo(() => [messageId], [messageId])
  const parts = usePartsByMessageIds(ids, directory)[messageId] ?? []
  const hasHistory = useSessionRenderable(sessionId, directory)
  const [fetched, setFetched] = useState<string | null>()
  // Until the history is there, having no parts proves nothing, so no request goes out yet.
  const isMissing = hasHistory && parts.length === 0
  useEffect(() => {
    if (!isMissing) return undefined
    // An answer that arrives after the row has gone, or has turned to another message, is dropped
    // through this flag.
    let isCurrent = true
    const store = (text: string | null) => isCurrent && setFetched(text)
    // The second handler turns a failed request into null, which the row shows as unavailable.
    // Without it the text would stay undefined, as if still loading.
    opencodeClient.getSessionMessage(sessionId, messageId, directory).then(
      (message) => store(messageTextOfParts(message.parts)),
      () => store(null),
    )
    return () => {
      isCurrent = false
    }
  }, [isMissing, sessionId, messageId, directory])
  // Parts that the chat holds win over the fetched copy, also when they come in later.
  return parts.length > 0 ? messageTextOfParts(parts) : fetched
}
