/*
 * Renders a prompt as a bubble with its actions below, and decides how much of it is shown. Parts
 * are normalized once and feed both the body and the actions. Each text part measures itself and
 * reports whether it is cut; the body collects these reports, offers a button to expand or
 * collapse, and passes the resulting state back down to the parts. A remembered choice per message
 * holds the expanded state. In a peek the actions are left out.
 */
import { memo, useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { toggleSetMember } from '../../../lib/collections'
import { countStreamMetric } from '../../../lib/stream-metrics'
import type { MessageWithParts, PartRecord } from '../../../runtime/opencode/records'
import { useAppSurface } from '../../../sessions/chat-scope'
import { useUIStore } from '../../../shell/ui-store'
import { LinkButton } from '../../../ui/link-button'
import type { ShowToolPopup } from '../../tools/popup'
import { useShowPopup } from '../../tools/dialog/popup-provider'
import { revealingMessageStore } from '../../transcript/reveal-message'
import { WhenAtRest } from '../actions/when-at-rest'
import { MessageFileAttachments } from '../attachments/message-file-attachments'
import { findAgentMention, normalizeMessagePartsForDisplay } from '../message-parts'
import { growDownwards } from '../parts/grow-downwards'
import { useRememberedChoice } from '../parts/use-remembered-choice'
import { RevealOnMount } from '../parts/reveal-on-mount'
import { UserMessageActions } from './user-message-actions'
import { UserTextPart } from './user-text-part'

/** In milliseconds: a touch shows the actions for this long on a device that also has a pointer. */
const touchHintTime = 1_800

type UserMessageProps = { message: MessageWithParts; animateOnMount?: boolean; onAnimationConsumed?(messageId: string): void }

export const UserMessage = memo(function UserMessage({ message, animateOnMount = false, onAnimationConsumed }: UserMessageProps) {
  countStreamMetric('ui.chat_message.render')
  const { t } = useI18n()
  const { id } = message.info
  const isPeek = useAppSurface() === 'peek'
  const showPopup = useShowPopup()
  // The memos in the body depend on the identity of this list, so it is remade only when the
  // message's parts are.
  const parts = useMemo(() => normalizeMessagePartsForDisplay(message.parts, 'user'), [message.parts])
  // Zero means untouched. A time rather than a flag, so that another touch changes the value and
  // restarts the timer below.
  const [touchedAt, setTouchedAt] = useState(0)
  useEffect(() => {
    if (!touchedAt) return undefined
    const timer = setTimeout(() => setTouchedAt(0), touchHintTime)
    return () => clearTimeout(timer)
  }, [touchedAt])
  // Tells the owner that the entry animation has been used. `void` keeps the callback's result
  // from being returned to React as a cleanup.
  useEffect(() => void (animateOnMount && onAnimationConsumed?.(id)), [animateOnMount, onAnimationConsumed, id])
  // True for an empty list as well, so a prompt without parts renders nothing. It has to stay
  // below the hooks, which must run on every render.
  if (parts.every(({ type }) => type === 'agent')) return null

  return (
    <div
      id={`message-${id}`}
      data-message-id={id}
      data-touched={touchedAt ? '' : undefined}
      role="article"
      aria-label={t('chat.message.you')}
      className="group/message w-full pt-2"
    >
      <RevealOnMount forceAnimation={animateOnMount} className="chat-message-column flex flex-col items-end">
        <div
          data-user-message-bubble=""
          className={`mv-prompt max-w-[85%] rounded-[14px] rounded-ee-sm bg-chat-user-message px-3.5 py-2.5 ${isPeek ? 'mb-2' : ''}`}
          onTouchStart={() => setTouchedAt(Date.now())}
        >
          <UserMessageBody id={id} parts={parts} onShowPopup={showPopup} />
        </div>
        {!isPeek && (
          <WhenAtRest>
            <UserMessageActions info={message.info} parts={parts} />
          </WhenAtRest>
        )}
      </RevealOnMount>
    </div>
  )
})

function UserMessageBody({ id, parts, onShowPopup }: { id: string; parts: readonly PartRecord[]; onShowPopup?: ShowToolPopup }) {
  const { t } = useI18n()
  const isCollapsible = useUIStore((state) => state.collapsibleUserMessages)
  const bodyRef = useRef<HTMLDivElement>(null)
  const toggleRef = useRef<HTMLButtonElement>(null)
  const [choice, setExpanded] = useRememberedChoice(`prompt:${id}`)
  // Without a choice the message counts as collapsed. With the setting off this is false, but
  // `collapsed` below is then false too, and the text is shown in full.
  const isExpanded = isCollapsible && choice === true
  // Ids of the text parts that are cut at present. The button is needed as long as one is left.
  const [cutParts, setCutParts] = useState<ReadonlySet<string>>(new Set())
  // What a search found may lie in the part that is cut off.
  const isSought = revealingMessageStore(({ request }) => request?.messageId === id && request.match !== undefined)
  // Set during rendering, so the conditions must stop it from repeating: once the choice reads
  // true, `isExpanded` ends it. It waits for a reported cut, as a prompt that fits has nothing to
  // reveal.
  if (isSought && isCollapsible && !isExpanded && cutParts.size > 0) setExpanded(true)
  const noteTruncation = useCallback((partId: string, isCut: boolean) => {
    // Toggles only when the report differs from what is noted. With "a" in the set, a report of
    // true returns the same set and causes no new state, and a report of false takes "a" out.
    setCutParts((cut) => (cut.has(partId) === isCut ? cut : toggleSetMember(cut, partId)))
  }, [])

  const filenames = useMemo(() => parts.flatMap((part) => (part.type === 'file' && part.filename) || []), [parts])
  const agentMention = useMemo(() => findAgentMention(parts), [parts])
  const texts = parts.filter((part) => part.type === 'text')
  // The first text without metadata that holds the token is the one to show the agent as a link.
  // Other texts get no agent, even if they repeat the token.
  const mentioning = agentMention && texts.find(({ text, metadata }) => !metadata && text.includes(agentMention.token))

  const toggle = () => {
    // Called before the state changes, while the box still has its collapsed height.
    if (!isExpanded) growDownwards(bodyRef.current)
    setExpanded(!isExpanded)
  }
  // The transcript stops following its end for a press on such a button, and a click on the text means the same.
  const expand = () => {
    // Asked before toggling, because the focused element may be gone afterwards.
    const hadFocus = bodyRef.current?.contains(document.activeElement)
    // The click runs `toggle` through the button's own handler. The button is missing when no text
    // is cut, for instance when a collapsed attachment was pressed beside a short text; then
    // `toggle` is called directly.
    if (toggleRef.current) toggleRef.current.click()
    else toggle()
    // The line of a comment that was pressed is gone once it is open, and would take the focus with it.
    if (hadFocus) requestAnimationFrame(() => toggleRef.current?.focus({ preventScroll: true }))
  }

  return (
    <div ref={bodyRef} className="flex flex-col gap-1.5">
      <MessageFileAttachments files={parts} className="py-0.5" onShowPopup={onShowPopup} />
      {texts.map((part) => (
        <UserTextPart
          key={part.id}
          part={part}
          agentMention={part === mentioning ? agentMention : undefined}
          collapsed={isCollapsible && !isExpanded}
          onExpandMessage={expand}
          onTruncationChange={noteTruncation}
          attachmentFilenames={filenames}
        />
      ))}
      {(isExpanded || cutParts.size > 0) && (
        <LinkButton
          isAlone
          ref={toggleRef}
          aria-expanded={isExpanded}
          className="self-start text-meta text-muted-foreground"
          onClick={toggle}
        >
          {t(isExpanded ? 'chat.message.userText.showLess' : 'chat.message.userText.showFullMessage')}
        </LinkButton>
      )}
    </div>
  )
}
