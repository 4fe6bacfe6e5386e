import { useEffect } from 'react'
import { type PendingInputMode, toRestoredAttachment, useComposerInputStore } from '../../sessions/drafts/composer-input-store'
import { isTyping, untilTypingPauses } from '../../ui/typing'
import { fitInsertion } from '../../kit/editor/paste-text'
import type { Composer } from './composer-types'
import { changeComposerText, getComposerText, joinTexts, restoreComposerText } from './content/composer-texts'
import { submitComposer } from './submit/submit-composer'

/** Takes what other views leave for this composer: texts, a prompt that was taken back, starters to send. */
export function useHandoffs(composer: Composer, isActive: boolean): void {
  useEffect(() => {
    if (!isActive) return undefined
    let timer: ReturnType<typeof setTimeout> | undefined
    let isOver = false
    const take = () => {
      if (isOver) return
      takeHandoffs(composer)
      // A prompt that is taken back comes by itself: Enter would send it together with the command that is being typed.
      if (isTyping() && useComposerInputStore.getState().pendingComposerRestore) void untilTypingPauses().then(take)
    }
    take()
    // A moment later: whoever leaves a text has often just opened the chat that it is for, and this view has yet to show it.
    const stop = useComposerInputStore.subscribe(() => {
      clearTimeout(timer)
      timer = setTimeout(take, 0)
    })
    return () => {
      isOver = true
      clearTimeout(timer)
      stop()
    }
  }, [composer, isActive])
}

function takeHandoffs(composer: Composer): void {
  const { target, editor } = composer
  const { identity, inputKey } = target
  const input = useComposerInputStore.getState()

  const pending = input.consumePendingInputText(inputKey)
  if (pending?.text) {
    const held = getComposerText(identity)
    const isKept = pending.mode !== 'replace'
    changeComposerText(identity, { text: mergeText(held.text, pending.text, pending.mode), inputMode: isKept ? held.inputMode : 'normal' })
  }
  const restore = isTyping() ? null : input.consumePendingComposerRestore(identity)
  if (restore) {
    restoreComposerText(identity, restore.text)
    const isNew = ({ url }: { url: string }) => !input.attachedFiles.some(({ dataUrl }) => dataUrl === url)
    input.restoreAttachedFiles(restore.files.filter(isNew).map(toRestoredAttachment), identity)
  }
  if (pending?.text || restore) requestAnimationFrame(() => editor.current?.focus())

  if (inputKey !== null) return
  const presetText = input.consumePendingPresetSubmit()?.text
  if (presetText) void submitComposer(composer, { presetText })
}

let lastReplacement = ''

function mergeText(held: string, given: string, mode: PendingInputMode): string {
  if (mode === 'append') return joinTexts(held, given)
  if (mode === 'append-inline') return held + fitInsertion(given, held, '')
  // What the user wrote is never replaced, only what was handed over before.
  const kept = held === lastReplacement ? '' : held
  lastReplacement = given
  return joinTexts(kept, given)
}
