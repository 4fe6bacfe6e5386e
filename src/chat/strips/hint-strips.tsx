/*
 * Draws the hints a session gives when it may go on: that it looks done, a recap of what happened,
 * and a suggested next message. Each row reads its own part of the session and draws nothing when
 * that is missing. Recap and suggestion are wrapped in UntilWritten, which hides them once the
 * user has content, is dictating or has a message waiting. The done hint isn't wrapped, so it
 * stays while the user writes.
 */
import type { ReactNode } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import type { MessageRecord, SessionRecord } from '../../runtime/opencode/records'
import { dismissSessionSuggestion, useSessionIdle, useSessionRecap, useSessionSuggestion } from '../../sessions/metadata/session-assist'
import { isSessionSuggestedDone, setSessionWorkState } from '../../sessions/metadata/session-work'
import { useUIStore } from '../../shell/ui-store'
import type { ChildStoreState } from '../../sync/directories/child-store'
import { useSessionMessagesSelector, useSessionRecordSelector } from '../../sync/sync-hooks'
import { Icon } from '../../ui/icons/icon'
import { keepFocus } from '../../ui/keep-focus'
import { toast } from '../../ui/toast'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../ui/popups/tooltip'
import { StripButton, StripCloseButton, stripMainClasses, UnaskedRow, useStripAction } from '../../kit/panels/strip-parts'
import { StripRow } from '../../kit/panels/strip-row'
import type { StripProps } from '../../shell/chat/session-strips'
import type { ComposerTarget } from '../composer/composer-types'
import { isSpokenInto, useSpokenTexts } from '../composer/content/spoken-texts'
import { useHasContent } from '../composer/content/use-has-content'
import { useWaitingMessages } from '../outbox/waiting-messages'

/** Characters. Such an answer is read as quickly as its recap, which would only push it up. */
const shortAnswer = 300

/**
 * Looks at the last message only and adds up its text parts: 120 and 150 characters make 270 and
 * count as short, while exactly 300 do not.
 */
function hasShortAnswer(messages: readonly MessageRecord[], state: ChildStoreState | undefined): boolean {
  const last = messages.at(-1)
  // Parts of other types turn into an empty array, which flatMap drops. A missing message or
  // missing parts give an empty list.
  const texts = (last && state?.part[last.id])?.flatMap((part) => (part.type === 'text' ? part.text : [])) ?? []
  // No text at all isn't a short answer, so a message without text, or whose parts aren't there
  // yet, doesn't hold back the recap.
  return texts.length > 0 && texts.join('').length < shortAnswer
}

type HintProps = StripProps & { target: ComposerTarget }
type HintStripsProps = HintProps & { onApply(text: string): void }

/** What the session itself has to say about how it may go on. */
export function HintStrips({ onApply, ...props }: HintStripsProps) {
  return (
    <>
      <SessionDoneHintRow {...props} />
      <SessionRecapRow key={props.sessionId} {...props} />
      <SessionSuggestionChip {...props} onApply={onApply} />
    </>
  )
}

/**
 * What helps to begin a message, and not while the last one still waits to leave. Only a hint that shows asks for the text: the first
 * letter draws nothing else here.
 */
function UntilWritten({ target, children }: { target: ComposerTarget; children: ReactNode }) {
  // All three hooks run before the decision, since a short cut between them would change their
  // order from one render to the next.
  const isSpoken = useSpokenTexts((texts) => isSpokenInto(texts, target))
  const isWritten = useHasContent(target)
  // A composer without a session asks with an empty id, because the hook has to be called either
  // way.
  const isWaiting = useWaitingMessages(target.identity.sessionId ?? '').length > 0
  return isWritten || isSpoken || isWaiting ? null : children
}

function SessionRecapRow({ target, sessionId, directory }: HintProps) {
  const recap = useSessionRecap(sessionId, directory)
  // The selector reduces the messages to a yes or no, so text that streams in draws this row again
  // only when the answer changes.
  const isShort = useSessionMessagesSelector(sessionId, directory, hasShortAnswer, Object.is, true)
  return (
    recap &&
    !isShort && (
      <UntilWritten target={target}>
        <StripRow icon="history" className="py-1 pe-3.5">
          <bdi title={recap} className="line-clamp-2">
            {recap}
          </bdi>
        </StripRow>
      </UntilWritten>
    )
  )
}

function SessionSuggestionChip({ target, sessionId, directory, onApply }: HintStripsProps) {
  const { t } = useI18n()
  const suggestion = useSessionSuggestion(sessionId, directory)
  // A failed dismissal only goes to the console, and the suggestion stays as long as the session
  // has it. The done hint below tells the user of its failure instead.
  const [, run] = useStripAction((error) => console.warn('Failed to dismiss suggestion:', error))
  // Leaving here, before UntilWritten is mounted, means that without a suggestion nothing listens
  // to the composer's text.
  if (!suggestion) return null
  return (
    <UntilWritten target={target}>
      <UnaskedRow data-suggestion="">
        <Tooltip>
          <TooltipTrigger asChild>
            <button type="button" className={stripMainClasses} onMouseDown={keepFocus} onClick={() => onApply(suggestion)}>
              <Icon name="pencil-ai" className="size-3.5" />
              <span className="sr-only">{t('chat.suggestion.applyAria')}: </span>
              <bdi className="truncate">{suggestion}</bdi>
            </button>
          </TooltipTrigger>
          <TooltipContent dir="auto" className="whitespace-pre-wrap">
            {suggestion}
          </TooltipContent>
        </Tooltip>
        <StripCloseButton label={t('chat.suggestion.dismissAria')} onClick={() => run(() => dismissSessionSuggestion(sessionId))} />
      </UnaskedRow>
    </UntilWritten>
  )
}

/**
 * Kept outside the component so that it is the same function on each render. A session whose
 * record isn't loaded doesn't look done.
 */
const selectSuggestedDone = (session: SessionRecord | undefined) => session !== undefined && isSessionSuggestedDone(session)

function SessionDoneHintRow({ sessionId, directory }: StripProps) {
  const { t } = useI18n()
  const isEnabled = useUIStore((state) => state.sessionWorkEnabled)
  // The hint waits for the session to be idle: while it still works, an earlier sign that it is
  // done may no longer hold.
  const isIdle = useSessionIdle(sessionId, directory)
  const looksDone = useSessionRecordSelector(sessionId, directory, selectSuggestedDone)
  // The busy flag disables the button while the state is being saved, so a second click doesn't
  // send it again. A failure shows as a toast.
  const [isBusy, run] = useStripAction(() => toast.error(t('sessions.sidebar.session.work.updateFailed')))
  // All three must hold: the feature is switched on, the session is idle, and its record suggests
  // that it is done.
  if (!isEnabled || !isIdle || !looksDone) return null
  return (
    <UnaskedRow icon="check">
      <span className="grow truncate">{t('chat.work.doneHint.text')}</span>
      <StripButton disabled={isBusy} onClick={() => run(() => setSessionWorkState(sessionId, directory, 'done'))}>
        {t('chat.work.doneHint.action')}
      </StripButton>
    </UnaskedRow>
  )
}
