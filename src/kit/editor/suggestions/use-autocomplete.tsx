import { type CSSProperties, type RefObject, useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { modifierKeys } from '../../../ui/keys-ahead'
import { useLateModule } from '../../../ui/late-module'
import type { ComposerEditorChange, ComposerEditorHandle, EditorSelection } from '../editor-types'
import { fullEditor } from '../full-editor'
import { placeAtCaret } from './caret-placement'
import { holdKey } from './hold-key'
import type { SuggestionsHandle } from './suggestions'
import { findTriggerIn, type Trigger } from './triggers'

type AutocompleteOptions = {
  editorRef: RefObject<ComposerEditorHandle | null>
  /** A positioned element around the editor: `overlay` goes into it. */
  containerRef: RefObject<HTMLElement | null>
  /** For a tall editor: the list opens at the caret, not above the container. */
  followsCaret?: boolean
  enabled?: boolean
  /** The field belongs to a side conversation. */
  isSide?: boolean
  onMentionConfirmed(path: string): void
  /** A command was chosen that needs no more words. What else is written stays. Missing: nothing runs from here. */
  onRunCommand?(name: string): void
}

/** In milliseconds: the lists may never come, and what is written has to be sent all the same. */
const longestWait = 5_000

/** The suggestion lists of a prompt editor: when one opens, which keys it takes, and what a choice writes. */
export function useAutocomplete({
  editorRef,
  containerRef,
  followsCaret = false,
  enabled = true,
  isSide = false,
  onMentionConfirmed,
  onRunCommand,
}: AutocompleteOptions) {
  const [typed, setTyped] = useState<Trigger | null>(null)
  const [placement, setPlacement] = useState<CSSProperties>()
  const listRef = useRef<SuggestionsHandle>(null)
  const trigger = enabled ? typed : null

  const shown = useRef<Trigger | null>(null)
  const show = useCallback((next: Trigger | null) => {
    // Most letters ask for nothing, and React would look each time whether there is something to draw.
    if (next === null && shown.current === null) return
    shown.current = next
    setTyped(next)
  }, [])
  const closeAutocomplete = useCallback(() => show(null), [show])

  /** What stands at the caret now. A list that still has to choose stays at its word. */
  const follow = (next: Trigger | null) => listRef.current?.isAwaited() || show(next)

  const updateAutocomplete = ({ selection, fromPaste }: ComposerEditorChange) => {
    // What was pasted is complete as it is.
    follow(fromPaste ? null : findTriggerIn(editorRef.current, selection.start))
  }

  /** Moving the caret never opens a list. It narrows an open one, or closes it by leaving the word. */
  const onSelectionChange = ({ start, end }: EditorSelection) => {
    if (!shown.current) return
    const now = start === end ? findTriggerIn(editorRef.current, start) : null
    follow(now?.start === shown.current.start ? now : null)
  }

  const Suggestions = useLateModule(fullEditor)?.Suggestions
  const letKeysGo = useRef<ReturnType<typeof holdKey>>(null)
  useEffect(() => {
    const letGo = () => letKeysGo.current?.(true)
    // What was typed comes before the press.
    if (!Suggestions) document.addEventListener('pointerdown', letGo, { capture: true })
    return () => {
      document.removeEventListener('pointerdown', letGo, { capture: true })
      letGo()
    }
  }, [Suggestions])

  const handleKeyDown = useCallback((event: KeyboardEvent) => {
    if (modifierKeys.has(event.key)) return false
    if (!shown.current || fullEditor.get()) return listRef.current?.handleKeyDown(event) ?? false
    // The lists are still being fetched. A key that has waited for them goes on without.
    const letGo = event.isTrusted ? holdKey(event) : null
    letKeysGo.current = letGo
    if (letGo) setTimeout(letGo, longestWait, true)
    return letGo !== null
  }, [])

  useLayoutEffect(() => {
    if (!trigger || !followsCaret) return
    const place = () => {
      const [caret, container] = [editorRef.current?.caretCoords(trigger.start), containerRef.current]
      if (caret && container) setPlacement(placeAtCaret(trigger.kind, caret, container.getBoundingClientRect()))
    }
    place()
    window.addEventListener('resize', place)
    return () => window.removeEventListener('resize', place)
  }, [trigger, followsCaret, editorRef, containerRef])

  const list = {
    isSide,
    style: followsCaret ? placement : undefined,
    editorRef,
    onMentionConfirmed,
    onRunCommand,
    onClose: closeAutocomplete,
  }
  return {
    open: trigger?.kind ?? null,
    overlay: trigger && Suggestions && <Suggestions ref={listRef} trigger={trigger} {...list} />,
    updateAutocomplete,
    closeAutocomplete,
    onSelectionChange,
    handleKeyDown,
  }
}
