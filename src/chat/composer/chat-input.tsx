import { memo, type PointerEvent, useEffect, useRef } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { useDeviceInfo } from '../../runtime/platform'
import { useAppSurface, useChatActions, useExpandedInput, usePinnedChatScope } from '../../sessions/chat-scope'
import { draftKey } from '../../sessions/drafts/composer-drafts'
import { noteUsedComposer } from '../../sessions/drafts/content-place'
import { showLeftComments } from '../../sessions/drafts/save-open-comments'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useUIStore } from '../../shell/ui-store'
import { globalFormSessionId } from '../../sync/events/event-directory'
import { useSessionForms } from '../../sync/sync-hooks'
import { mergeClassNames } from '../../ui/class-names'
import { isFingerAtWork } from '../../ui/finger-at-work'
import { Icon } from '../../ui/icons/icon'
import { lateView, LateView } from '../../ui/late-view'
import { openLayers } from '../../ui/open-layers'
import { isTextEntryTarget } from '../../ui/text-entry'
import { loadFloatingPanels } from '../session-views'
import { DraftTargetRow } from '../start/draft-target-row'
import { Chips, Strips } from './composer-surroundings'
import type { Composer } from './composer-types'
import { ComposerFooter } from './footer/composer-footer'
import { useFileDrop } from './intake/use-file-drop'
import { PromptField } from './prompt-field'
import './rest/composer-at-rest.css'
import { useSendMode } from './submit/send-mode'
import { useComposer } from './use-composer'
import { useComposerShortcuts } from './use-composer-shortcuts'
import { useComposerTarget } from './use-composer-target'
import { usePresetSubmit } from './use-preset-submit'
import { useKeptContent } from './use-kept-content'
import { useOwnSelection } from './use-own-selection'

const RestWhileReading = lateView(() => import('./rest/rest-while-reading').then((module) => module.RestWhileReading), {
  isInFirstPicture: true,
})

type ChatInputProps = {
  /** The composer is on screen and takes input. */
  active?: boolean
  /** A message was sent or queued. */
  onMessageSent?(): void
}

/** Where the user writes to the agent of the chat that it is part of. Neither typing nor a streaming answer draws it again. */
export const ChatInput = memo(function ChatInput({ active = true, onMessageSent }: ChatInputProps) {
  const { t } = useI18n()
  const { target, sidePanel } = useComposerTarget()
  const isPinned = usePinnedChatScope() !== null
  // Also before a session has begun.
  const isAsked = useSessionForms(globalFormSessionId, target.directory).length > 0
  const isMobile = useUIStore((state) => state.isMobile)
  const isExpanded = useExpandedInput().expanded && !isMobile
  const hasTargetRow = useAppSurface() !== 'mini-chat' && !target.sessionId && !isPinned && !isExpanded
  const selection = useOwnSelection(target, isPinned)
  const { composer, readbackPanel } = useComposer(target, selection, onMessageSent)
  const { isDragOver, handlers: dropHandlers } = useFileDrop(composer)
  const mode = useSendMode(target)
  const cardRef = useRef<HTMLElement>(null)
  const { hasCoarsePointer } = useDeviceInfo()
  // Whoever begins a session comes to write.
  const rests = hasCoarsePointer && target.sessionId !== null && !isExpanded
  const noteUse = () => noteUsedComposer(target)
  const { focusInput } = useChatActions()
  const notePress = (event: PointerEvent<HTMLElement>) => {
    noteUse()
    // On a phone nobody comes from beside the chat, and the keyboard would come up.
    if (!isMobile && bringsCaret(event)) focusInput()
  }
  useKeptContent(composer, isPinned)
  usePresetSubmit(composer, active && !isPinned)
  useArrivalFocus(composer, active && !isPinned)

  return (
    <div className={mergeClassNames('chat-input-column flex flex-col', isExpanded && 'min-h-0 flex-1')}>
      {active && <Shortcuts />}
      {hasTargetRow && <DraftTargetRow />}
      <div className={mergeClassNames('relative flex flex-col', isExpanded && 'min-h-0 flex-1')}>
        {(target.sessionId || isAsked) && <LateView load={loadFloatingPanels} props={{ target, sessionId: target.sessionId, sidePanel }} />}
        <section
          ref={cardRef}
          data-at-rest={rests ? '' : undefined}
          data-btw-composer={target.side?.isActive || undefined}
          data-writes-to={draftKey(target.identity)}
          aria-label={t('chat.chatInput.composer')}
          className={mergeClassNames(
            'mv-surface-elevated relative flex flex-col rounded-xl border bg-elevated transition-colors focus-within:border-border-strong',
            isExpanded && 'min-h-0 flex-1',
          )}
          onFocusCapture={noteUse}
          onPointerDownCapture={notePress}
          // Only now: what stands above the text moves up, and another button would get the click. And what a click sends was seen.
          onClick={() => showLeftComments(target)}
          {...dropHandlers}
        >
          <Strips composer={composer} />
          {readbackPanel}
          <Chips composer={composer} selection={selection} previewHost={cardRef} />
          {mode && <mode.Bar composer={composer} />}
          {/* For what is to come into the text. */}
          <div data-above-text className="contents" />
          {/* What lies over the text while somebody speaks leaves the pictures and the queue in sight. */}
          <div
            data-text-and-footer
            className={mergeClassNames(
              'relative flex flex-col',
              isExpanded
                ? 'min-h-0 flex-1'
                : // Room for the words, as high as what shows them after that: what the agent asks above stays in its place.
                  '[@media(min-height:34rem)]:below-panel:has-data-covers-chat-input:pt-29',
            )}
          >
            <PromptField composer={composer} />
            {/* In place of the one above where the text fills the chat: its beginning stays where it is. */}
            <div data-below-text className="contents" />
            <ComposerFooter composer={composer} selection={selection} />
          </div>
          {isDragOver && <DropHint />}
          {hasCoarsePointer && <RestWhileReading cardRef={cardRef} composer={composer} mayRest={rests} />}
        </section>
      </div>
    </div>
  )
})

/**
 * Whoever presses a button of the composer with the mouse writes on there: in a terminal, where they may come from, their next words
 * would run as a command. What has opened gives the focus back itself.
 */
function bringsCaret({ currentTarget: card, target }: PointerEvent<HTMLElement>): boolean {
  const focused = document.activeElement
  const isOnButton = target instanceof Element && card.contains(target) && target.closest('button') !== null
  return isOnButton && !isFingerAtWork() && !card.contains(focused) && !focused?.closest(openLayers)
}

function DropHint() {
  const { t } = useI18n()
  return (
    <div
      className={mergeClassNames(
        'pointer-events-none absolute -inset-px z-20 flex items-center justify-center gap-2',
        'rounded-xl border border-dashed border-primary bg-elevated/95 text-ui',
      )}
    >
      <Icon name="attachment-2" className="text-primary" />
      {t('chat.chatInput.dropFiles')}
    </div>
  )
}

function Shortcuts() {
  useComposerShortcuts()
  return null
}

/**
 * Whoever opens a chat can write at once. Who goes through the sessions with the keyboard keeps the focus, as does who writes elsewhere
 * while another device deletes the session on screen.
 */
function useArrivalFocus({ editor, target: { sessionId, draftId } }: Composer, isMain: boolean): void {
  // A keyboard on the screen would cover the chat. The device is asked, as the store learns of a phone only after the first draw.
  const { isMobile, hasTouchOnlyPointer } = useDeviceInfo()
  const isWanted = isMain && !isMobile && !hasTouchOnlyPointer
  const { expanded } = useExpandedInput()
  useEffect(() => {
    const focused = document.activeElement
    const isUnasked = sessionId === null && useSessionUiStore.getState().newSessionDraft.isUnasked
    const isBusyElsewhere =
      focused?.closest('[role="dialog"], [role="menu"], input, textarea') ||
      (sessionId && focused?.matches(':focus-visible')) ||
      (isUnasked && isTextEntryTarget(focused))
    if (isWanted && !isBusyElsewhere) editor.current?.focus({ preventScroll: true })
  }, [editor, sessionId, draftId, isWanted, expanded])
}
