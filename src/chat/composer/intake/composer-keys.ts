import { isHardwareKey } from '../../../runtime/platform'
import { isQueueHeld } from '../../../sessions/queue/choose-queued'
import { useMessageQueueStore } from '../../../sessions/queue/message-queue-store'
import { getShortcutBinding } from '../../../shell/shortcuts/actions'
import { matchesShortcut } from '../../../shell/shortcuts/matching'
import { useUIStore } from '../../../shell/ui-store'
import type { ComposerEditorHandle } from '../../../kit/editor/editor-types'
import { fullEditor } from '../../../kit/editor/full-editor'
import { scrollTranscriptByPage } from '../../transcript/scroll/page-keys'
import type { Composer } from '../composer-types'
import { hasContent, readContent } from '../content/composer-content'
import { changeComposerText, getComposerText } from '../content/composer-texts'
import { stepThroughHistory } from '../content/history-browser'
import { holdForText, takeBackAwaited } from '../submit/awaited-text'
import { leaveSideConversation } from '../../side/side-question'
import { isSessionWorking, queueComposerMessage, submitComposer } from '../submit/submit-composer'

export type KeySurroundings = {
  editor: ComposerEditorHandle
  suggestions: { open: string | null; handleKeyDown(event: KeyboardEvent): boolean; closeAutocomplete(): void }
  isExpanded: boolean
  collapse(): void
}

type EnterFacts = { isMobile: boolean; isExpanded: boolean; enterToSend: boolean; enterToSendConfigured: boolean }

/** Where texts are long or keyboards have no Shift at hand, Enter begins a line and only Control or Command sends. */
export function doesEnterSend(key: Pick<KeyboardEvent, 'shiftKey' | 'ctrlKey' | 'metaKey' | 'altKey'>, facts: EnterFacts): boolean {
  if (key.shiftKey || key.altKey) return false
  if (key.ctrlKey || key.metaKey) return true
  return !facts.isMobile && !facts.isExpanded && (facts.enterToSend || !facts.enterToSendConfigured)
}

/** Answers whether the key is taken. Not for keys of an input method. Cycling the agent is a shortcut of the window. */
export function handleComposerKeyDown(event: KeyboardEvent, composer: Composer, surroundings: KeySurroundings): boolean {
  const { editor, suggestions, isExpanded } = surroundings
  if (switchInputMode(event, composer, surroundings) || suggestions.handleKeyDown(event)) return true
  if (event.key === 'Escape') return leave(composer, surroundings)

  const ui = useUIStore.getState()
  const isMobile = ui.isMobile && !isHardwareKey(event)
  const wantsReadback = matchesShortcut(event, getShortcutBinding('readback_once', ui.shortcutOverrides))
  if (wantsReadback || (event.key === 'Enter' && doesEnterSend(event, { ...ui, isMobile, isExpanded }))) {
    // A key that is held would go on to send the queue.
    if (event.repeat) return true
    void (wantsReadback ? submitComposer(composer, { readback: 'force' }) : sendByEnter(composer, event.ctrlKey || event.metaKey))
    return true
  }
  const isPlain = !suggestions.open && !event.metaKey && !event.ctrlKey && !event.altKey
  const { text, inputMode } = getComposerText(composer.target.identity)
  if (isPlain && !text && !event.shiftKey && (event.key === 'PageUp' || event.key === 'PageDown')) return scrollTranscriptByPage(event)
  return isPlain && inputMode === 'normal' && (aidTyping(event, text, editor) || browseHistory(event, composer, editor))
}

function switchInputMode({ key }: KeyboardEvent, { target }: Composer, { editor, suggestions }: KeySurroundings): boolean {
  const { inputMode, text } = getComposerText(target.identity)
  const enters = inputMode === 'normal' && key === '!' && !target.side?.isActive && editor.getSelection().end === 0
  const leaves = inputMode === 'shell' && (key === 'Escape' || (key === 'Backspace' && !text))
  if (!enters && !leaves) return false
  suggestions.closeAutocomplete()
  changeComposerText(target.identity, { inputMode: enters ? 'shell' : 'normal' })
  return true
}

function leave({ target }: Composer, { isExpanded, collapse }: KeySurroundings): boolean {
  if (target.side?.isActive) leaveSideConversation(target)
  else if (isExpanded) collapse()
  else return takeBackAwaited(target)
  return true
}

/** While the agent works, a plain Enter queues or steers as the user has set it. */
export async function sendByEnter(composer: Composer, isAtOnce = false): Promise<void> {
  if (holdForText(composer, (later) => sendByEnter(later, isAtOnce))) return undefined
  const { queueTarget } = composer.target
  const content = readContent(composer.target)
  const isBusy = queueTarget !== null && (isSessionWorking(queueTarget.sessionId) || isQueueHeld(queueTarget))
  // Whoever presses twice, or means what the agent asks above, would refuse that and send what is to wait.
  if (isBusy && !hasContent(content)) return undefined
  if (isAtOnce || !isBusy || content.inputMode === 'shell') return submitComposer(composer, { isAtOnce, delivery: 'steer' })
  const { followUpBehavior } = useMessageQueueStore.getState()
  return followUpBehavior === 'queue' ? queueComposerMessage(composer) : submitComposer(composer, { delivery: 'steer' })
}

function aidTyping({ key }: KeyboardEvent, text: string, editor: ComposerEditorHandle): boolean {
  const { start, end } = editor.getSelection()
  const aid = fullEditor.get()?.composerTypingAid(text, key, start, end)
  if (aid) editor.replaceRange(aid.from, aid.to, aid.insert, aid.selectionStart, aid.selectionEnd)
  return Boolean(aid)
}

function browseHistory({ key, shiftKey }: KeyboardEvent, { target }: Composer, editor: ComposerEditorHandle): boolean {
  const isOlder = key === 'ArrowUp'
  if (shiftKey || (!isOlder && key !== 'ArrowDown')) return false
  const { start, end } = editor.getSelection()
  const value = editor.getValue()
  // In a recalled prompt of one line the caret need not cross the text before the direction changes.
  const isLeafing = getComposerText(target.identity).recall?.shown === value && !value.includes('\n')
  const edges = isLeafing ? [0, value.length] : [isOlder ? 0 : value.length]
  if (start !== end || !edges.includes(start)) return false
  const text = stepThroughHistory(target, isOlder ? -1 : 1)
  // The editor has the text when this key has been dealt with.
  if (text !== null) queueMicrotask(() => editor.setSelection(isOlder ? 0 : text.length))
  return text !== null
}
