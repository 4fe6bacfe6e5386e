/*
 * Draws the prompt editor and ties it to the stored text of the chat, the suggestions, the
 * detector of double pastes and the offer for large ones. Typed changes go from the editor through
 * handleChange into the store, and useTextFromElsewhere carries stored text back to the editor.
 * Keys pass the detector first and then the composer's own handling; what neither takes is left to
 * the editor. A large text that needs a decision waits in usePasteOffer, which puts it into the
 * prompt itself if the chat changes before the user has answered.
 */
import { memo, useEffectEvent, useId, useLayoutEffect, useRef, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import type { TranslationKey } from '../../i18n/translate'
import { hasHardwareKeyboard, operatingSystem, useDeviceInfo } from '../../runtime/platform'
import { useExpandedInput } from '../../sessions/chat-scope'
import { draftKey } from '../../sessions/drafts/composer-drafts'
import { showLeftComments } from '../../sessions/drafts/save-open-comments'
import { useMessageQueueStore } from '../../sessions/queue/message-queue-store'
import { useUIStore } from '../../shell/ui-store'
import { useSessionBusy } from '../../sync/sync-hooks'
import { mergeClassNames } from '../../ui/class-names'
import { isImeComposing } from '../../ui/ime-composing'
import type { ComposerEditorChange, EditorSelection } from '../../kit/editor/editor-types'
import { LateEditor } from '../../kit/editor/late-editor'
import { moveMark } from '../../kit/editor/text-mark'
import { useAutocomplete } from '../../kit/editor/suggestions/use-autocomplete'
import { useLanguageContext } from '../../kit/editor/use-language-context'
import { useAgentOnTab } from '../../kit/pickers/agents/pick-agent'
import type { LargePasteChoice } from '../attachments/large-text-paste-offer'
import { useHasRequests } from '../requests/waiting-requests'
import type { Composer, ComposerTarget } from './composer-types'
import { changeComposerText, confirmMention, getComposerText, subscribeComposerTexts, useComposerText } from './content/composer-texts'
import { attachPastedText, citedFiles } from './intake/attach-pasted'
import { handleComposerKeyDown } from './intake/composer-keys'
import { InlineDoublePasteDetector } from './intake/double-paste'
import { handleComposerPaste } from './intake/paste'
import { awaitText, useIsTextAwaited } from './submit/awaited-text'
import { submitComposer } from './submit/submit-composer'
import { lateView } from '../../ui/late-view'

const LargeTextPasteOffer = lateView(() => import('../attachments/large-text-paste-offer').then((module) => module.LargeTextPasteOffer))

/** The editor with all that happens while typing. */
export const PromptField = memo(function PromptField({ composer }: { composer: Composer }) {
  const { t } = useI18n()
  const { target, editor: editorRef } = composer
  const { identity, directory, mentionDirectory: folder } = target
  const isSide = target.side?.isActive ?? false
  // Only the mentions and the mode are subscribed to. A selector for the text would render this
  // component at every letter.
  const mentions = useComposerText(identity, (value) => value.mentions)
  const inputMode = useComposerText(identity, (value) => value.inputMode)
  useTextFromElsewhere(composer)
  const isShell = inputMode === 'shell'
  const { expanded, setExpanded } = useExpandedInput()
  const isMobile = useUIStore((state) => state.isMobile)
  const device = useDeviceInfo()
  // A phone ignores the stored expansion, so Escape has nothing to collapse there.
  const isExpanded = expanded && !isMobile
  const isSpellChecked = useUIStore((state) => state.inputSpellcheckEnabled) && !isShell
  const placeholder = usePlaceholder(target, isShell, isMobile)
  const isTextAwaited = useIsTextAwaited(target)
  const languageContext = useLanguageContext({ identity, inputMode, folder, confirmedMentions: mentions, directory })
  const containerRef = useRef<HTMLDivElement>(null)
  const suggestions = useAutocomplete({
    editorRef,
    containerRef,
    followsCaret: isExpanded,
    enabled: !isShell,
    isSide,
    onMentionConfirmed: (path) => confirmMention(identity, path),
    onRunCommand: (name) => void submitComposer(composer, { presetText: `/${name}` }),
  })
  // One detector lasts as long as the component, since what it recognises spans several keys,
  // pastes and changes. The initialiser keeps a render from making another.
  const [detector] = useState(() => new InlineDoublePasteDetector())
  const offer = usePasteOffer(composer)
  const tabHintId = useId()
  const hasTabHint = useAgentOnTab() && !isSide && !isMobile
  const scope = draftKey(identity)
  // Attaching a text takes time, and the chat may change meanwhile. The paste handler reads the
  // scope from here when the attachment is ready, not from the render in which the paste happened,
  // so a reference meant for one chat doesn't land in another.
  const shownScope = useRef(scope)
  useLayoutEffect(() => {
    shownScope.current = scope
  })

  function handleChange(change: ComposerEditorChange) {
    const { value, selection, fromValueProp } = change
    // Comes before the return below, because text set from outside must also end a double paste
    // that has begun.
    detector.change(change, scope)
    if (fromValueProp) return suggestions.closeAutocomplete()
    showLeftComments(target)
    // Keyboards on a screen tell no keys. A pasted "![image](…)" is no command.
    const [before, beginning] = [getComposerText(identity), editorRef.current?.getText(0, 2) ?? '']
    // The store still has the text from before this change. "ls" that becomes "!ls" enters the
    // shell mode, but "!l" that becomes "!ls" doesn't, as its mark was there already.
    const entersShell = !isSide && /^!(?!\[)/.test(beginning) && !before.text.startsWith('!') && before.inputMode === 'normal'
    // Undo leads back to what an earlier prompt has covered.
    const isBack = value === before.recall?.setAside
    if (isBack) citedFiles.get()?.leaveEarlierPrompt(identity)
    // Without a recall, setAside is undefined and equals no text. A recall that stays after an
    // edit does no harm to the arrow keys, which compare what it has shown with what the editor
    // holds.
    changeComposerText(identity, { text: value, recall: isBack ? null : before.recall, ...(entersShell && { inputMode: 'shell' }) })
    // After this event: a picture that is pasted is cited before it is attached.
    if (!isBack) void citedFiles.load().then((module) => module?.followCitations(identity, before.text, change.insertedText !== ''))
    if (!entersShell) return suggestions.updateAutocomplete(change)
    suggestions.closeAutocomplete()
    // Takes the mark away once this change has been dealt with: "!ls" with the caret at 3 becomes
    // "ls" with the caret at 2. The stored mode is "shell" by then, so the mark can't trigger the
    // switch again.
    queueMicrotask(() => editorRef.current?.replaceRange(0, 1, '', Math.max(0, selection.start - 1)))
  }

  function handleKeyDown(event: KeyboardEvent): boolean {
    const editor = editorRef.current
    // While an input method composes, Enter or an arrow may belong to its own list, so the key is
    // left alone. The detector doesn't get to see it and therefore has to forget its first paste.
    if (!editor || isImeComposing(event)) {
      detector.invalidate()
      return false
    }
    // The detector hears of the key even if the composer takes it afterwards; otherwise a paste, a
    // taken key and another paste could pass for two pastes in a row.
    detector.keyDown(event)
    const isTaken = handleComposerKeyDown(event, composer, { editor, suggestions, isExpanded, collapse: () => setExpanded(false) })
    if (isTaken) {
      event.preventDefault()
      event.stopPropagation()
    }
    return isTaken
  }

  function handlePaste(event: ClipboardEvent) {
    const editor = editorRef.current
    if (editor && !isShell)
      handleComposerPaste(event, { identity, editor, detector, readScope: () => shownScope.current, offer: offer.ask })
  }

  return (
    <div
      ref={containerRef}
      data-text
      dir={isShell ? 'ltr' : undefined}
      className={mergeClassNames('relative flex', isExpanded && 'min-h-0 grow')}
    >
      {isShell && (
        <span aria-hidden="true" className="ps-3.5 pt-3 font-mono text-markdown text-primary select-none">
          $
        </span>
      )}
      <LateEditor
        ref={editorRef}
        value={getComposerText(identity).text}
        prefersPlain={device.isMobile && device.hasTouchOnlyPointer && takesAllInPlainField()}
        historyKey={scope}
        languageContext={languageContext}
        aria-label={t(isShell ? 'chat.chatInput.shellLabel' : 'chat.chatInput.label')}
        aria-describedby={hasTabHint ? tabHintId : undefined}
        placeholder={isTextAwaited ? '' : t(placeholder)}
        spellCheck={isSpellChecked}
        autoCorrect={isMobile && !isShell ? 'on' : 'off'}
        autoCapitalize={isMobile && !isShell ? 'sentences' : 'none'}
        fillContainer={isExpanded}
        minLines={target.sessionId || isMobile ? 1 : 3}
        maxLines={isMobile ? 6 : 12}
        boundSelector="[data-composer-bound]"
        boundGapPx={96}
        className={mergeClassNames('grow ps-3.5 pe-11 pt-3 pb-1', isShell && 'ps-2 font-mono')}
        onChange={handleChange}
        onSelectionChange={suggestions.onSelectionChange}
        onKeyDown={handleKeyDown}
        onKeyUp={(event) => detector.keyUp(event)}
        onPaste={handlePaste}
      />
      {hasTabHint && (
        <span id={tabHintId} hidden>
          {t('chat.modelControls.tabHint')}
        </span>
      )}
      {suggestions.overlay}
      {offer.key > 0 && (
        <LargeTextPasteOffer
          key={offer.key}
          takeFocus={!isMobile}
          onChoose={offer.answer}
          onTypeThrough={(typed) => offer.answer('attach', true, typed)}
        />
      )}
    </div>
  )
})

/** An iPhone pastes pictures only into rich text, and whoever has real keys goes back and forth through what they have done. */
function takesAllInPlainField(): boolean {
  return operatingSystem() !== 'ios' && !hasHardwareKeyboard()
}

/**
 * Hands the editor what others write: a send, the history, another window. Typing draws no view, because React would finish
 * all that it has waiting, a streaming answer too, before the letter is shown.
 */
function useTextFromElsewhere({ editor, target: { identity } }: Composer): void {
  // A layout effect runs before the browser paints, so a change of chat doesn't first show the
  // former text. The listener reads the text of this identity anew at each call, and the function
  // returned by the subscription ends it.
  useLayoutEffect(() => {
    const show = () => editor.current?.setValue(getComposerText(identity).text)
    show()
    return subscribeComposerTexts(show)
  }, [editor, identity])
}

/**
 * The order of the tests is the order of precedence: a new chat with a goal shows the goal, not
 * the draft text. The hooks stand above the first return because React needs the same ones at each
 * render.
 */
function usePlaceholder({ identity, sessionId, side, directory }: ComposerTarget, isShell: boolean, isMobile: boolean): TranslationKey {
  const isGoal = useComposerText(identity, ({ goal }) => goal !== undefined)
  const isWorking = useSessionBusy(sessionId)
  const isAsked = useHasRequests(sessionId, directory)
  const followUp = useMessageQueueStore((state) => state.followUpBehavior)
  if (isShell) return 'chat.chatInput.placeholder.shell'
  if (side?.isActive) return 'chat.chatInput.placeholder.side'
  if (isGoal) return 'chat.chatInput.placeholder.goal'
  if (!sessionId) return isMobile ? 'chat.chatInput.placeholder.draftShort' : 'chat.chatInput.placeholder.draft'
  // What is queued leaves the agent waiting for its answer.
  if (isAsked && followUp === 'steer') return 'chat.chatInput.placeholder.asked'
  // The setting is part of the key: "queue" gives "chat.chatInput.placeholder.queue". A further
  // value of the setting would need a translation under its name.
  return isWorking ? `chat.chatInput.placeholder.${followUp}` : 'chat.chatInput.placeholder.session'
}

/**
 * `start` and `end` are positions in `written`, not in what the editor holds later.
 */
type PastedText = EditorSelection & { text: string; /** What the editor held then. */ written: string }

/** A large text that waits for the user's word. One that gets none before the chat changes stays with its draft. */
function usePasteOffer({ editor: editorRef, target: { identity } }: Composer) {
  /** Tells a question from the next one, which takes the focus again. */
  const [key, setKey] = useState(0)
  const isOpen = key > 0
  // A ref, because an answer has to take effect at once: whoever answers second finds null and
  // does nothing.
  const waiting = useRef<PastedText | null>(null)
  /** It goes where it was pasted. The caret may have gone elsewhere since, and stays there. */
  const answer = (choice: LargePasteChoice, isExplicit: boolean, typed = '') => {
    const [editor, pasted] = [editorRef.current, waiting.current]
    if (!editor || !pasted) return
    // Emptied before the offer closes, since closing runs the cleanup below, which answers again
    // and would insert the text twice.
    waiting.current = null
    setKey(0)
    const text = editor.getValue()
    const { start, end } = editor.getSelection()
    // Carries the end of the replaced range over to the present text. If that has changed, the
    // range shrinks to this one point, so the words selected at the time of the paste are no
    // longer overwritten.
    const to = moveMark({ text: pasted.written, at: pasted.end }, text).at
    const from = text === pasted.written ? pasted.start : to
    editor.setSelection(from, to)
    if (choice === 'attach') void attachPastedText(identity, pasted.text, editor)
    else editor.insertText(pasted.text, { asPaste: true })
    if (typed) editor.insertText(typed)
    const { end: behind } = editor.getSelection()
    // Puts the user's caret back. With an insertion of 100 letters at 5, a caret at 2 stays there
    // and one at 8 goes to 108; one inside the replaced range ends up behind the insertion.
    const move = (at: number) => (at < from ? at : behind + Math.max(0, at - to))
    editor.setSelection(move(start), move(end))
    if (isExplicit) editor.focus({ preventScroll: true })
  }
  // `answer` is new at each render. As a dependency of the effect it would run the cleanup each
  // time, and that would settle the offer before the user could.
  const leave = useEffectEvent(() => {
    answer('inline', false)
    return false
  })
  // Before the editor shows what another chat has.
  useLayoutEffect(() => {
    if (!isOpen) return
    const isFor = (target: ComposerTarget) => draftKey(target.identity) === draftKey(identity)
    const hold = () => leave()
    const stopAwaiting = awaitText({ isFor, hold, takeBack: hold })
    window.addEventListener('pagehide', hold)
    return () => {
      // React runs the cleanups of layout effects before it sets up new ones, so the text still
      // goes in among the words of the chat being left. After an ordinary answer this call finds
      // nothing waiting.
      hold()
      window.removeEventListener('pagehide', hold)
      stopAwaiting()
    }
  }, [isOpen, identity])

  return {
    key,
    answer,
    ask(text: string) {
      const editor = editorRef.current
      if (!editor) return
      // Below what covers the field nobody could answer.
      if (editor.getScrollDOM()?.closest('[inert]')) return void attachPastedText(identity, text, editor)
      // An earlier text that still waits goes into the prompt first; the next line would overwrite
      // it. The value and the selection are read only afterwards, so they already include it.
      answer('inline', false)
      waiting.current = { text, written: editor.getValue(), ...editor.getSelection() }
      // Zero means that no offer is open. A later time gives the offer another key and so a fresh
      // start, while isOpen stays true and the effect above isn't torn down.
      setKey(performance.now())
    },
  }
}
