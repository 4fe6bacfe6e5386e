/*
 * Runs the suggestion lists of a prompt editor from a single state, the trigger that was typed
 * last. An edit sets it, a caret move can only narrow or clear it, and its kind decides which list
 * is shown as the overlay. Keys go to that list through a shared ref, and a choice replaces the
 * trigger's text in the editor and closes the list. The caller must pass on the editor's changes,
 * selections and key presses.
 */
import { type CSSProperties, type RefObject, useCallback, useLayoutEffect, useRef, useState } from 'react'
import type { ComposerEditorChange, ComposerEditorHandle, EditorSelection } from '../editor-types'
import { placeAtCaret } from './caret-placement'
import { CommandAutocomplete } from './command-autocomplete'
import { FileMentionAutocomplete } from './file-mention-autocomplete'
import { mentionPathOf } from './mention-results'
import { SkillAutocomplete } from './skill-autocomplete'
import { SnippetAutocomplete } from './snippet-autocomplete'
import { passKeyToList, type SuggestionListHandle } from './suggestion-keys'
import { completeTrigger, findTriggerIn, type Trigger } from './triggers'

type AutocompleteOptions = {
  editorRef: RefObject<ComposerEditorHandle | null>
  /** A positioned element around the editor: `overlay` goes into it. */
  containerRef: RefObject<HTMLElement | null>
  /** For a tall editor: the list opens at the caret, not above the container. */
  followsCaret?: boolean
  /**
   * False hides the list without forgetting the trigger, so the list can be back when this turns
   * true again.
   */
  enabled?: boolean
  /**
   * False holds back only the command list; the other kinds still open.
   */
  commands?: boolean
  /**
   * Called for files only, before the mention is written; choosing an agent doesn't call it.
   */
  onMentionConfirmed(path: string): void
}

/** The suggestion lists of a prompt editor: when one opens, which keys it takes, and what a choice writes. */
export function useAutocomplete({
  editorRef,
  containerRef,
  followsCaret = false,
  enabled = true,
  commands = true,
  onMentionConfirmed,
}: AutocompleteOptions) {
  const [typed, setTyped] = useState<Trigger | null>(null)
  const [placement, setPlacement] = useState<CSSProperties>()
  const listRef = useRef<SuggestionListHandle>(null)
  // Everything below reads this and not `typed`, so a suppressed trigger can neither be shown nor
  // completed.
  const trigger = enabled && (commands || typed?.kind !== 'command') ? typed : null

  const closeAutocomplete = useCallback(() => setTyped(null), [])

  const updateAutocomplete = ({ selection, fromPaste }: ComposerEditorChange) => {
    // What was pasted is complete as it is.
    setTyped(fromPaste ? null : findTriggerIn(editorRef.current, selection.start))
  }

  /** Moving the caret never opens a list. It narrows an open one, or closes it by leaving the word. */
  const onSelectionChange = ({ start, end }: EditorSelection) => {
    // A selected range has no single caret, so it counts as leaving the word.
    const now = start === end ? findTriggerIn(editorRef.current, start) : null
    setTyped((open) => (open && now?.start === open.start ? now : null))
  }

  // The ref is read at each key press, which lets this callback keep its identity while lists come
  // and go.
  const handleKeyDown = useCallback((event: KeyboardEvent) => passKeyToList(event, listRef.current), [])

  // A layout effect measures before the browser paints, so the list isn't first seen in an old
  // place. It runs again for each new trigger.
  useLayoutEffect(() => {
    if (!trigger || !followsCaret) return
    const place = () => {
      // Measured at the start of the trigger, not at the caret, so the list stays put while the
      // word grows.
      const [caret, container] = [editorRef.current?.caretCoords(trigger.start), containerRef.current]
      if (caret && container) setPlacement(placeAtCaret(trigger.kind, caret, container.getBoundingClientRect()))
    }
    place()
    window.addEventListener('resize', place)
    return () => window.removeEventListener('resize', place)
  }, [trigger, followsCaret, editorRef, containerRef])

  // Positions come from the trigger and the text from the editor as it is now, so both must
  // describe the same content. Focus goes back to the editor because a click may have taken it,
  // and without scrolling the page.
  const complete = (completion: string) => {
    const editor = editorRef.current
    if (!editor || !trigger) return
    const { from, to, insert } = completeTrigger(editor.getValue(), trigger, completion)
    editor.replaceRange(from, to, insert)
    editor.focus({ preventScroll: true })
    closeAutocomplete()
  }
  const mentionFile = (path: string) => {
    onMentionConfirmed(path)
    complete(`@${path}`)
  }

  const list = { searchQuery: trigger?.query ?? '', style: followsCaret ? placement : undefined, onClose: closeAutocomplete }
  // All four elements are created, but only the one of the trigger's kind is rendered below, which
  // is why they can share one ref.
  const lists = trigger && {
    command: <CommandAutocomplete ref={listRef} {...list} onCommandSelect={({ name }) => complete(`/${name}`)} />,
    skill: <SkillAutocomplete ref={listRef} {...list} onSkillSelect={(name) => complete(`$${name}`)} />,
    snippet: <SnippetAutocomplete ref={listRef} {...list} onSnippetSelect={(_, name) => complete(`#${name}`)} />,
    mention: (
      <FileMentionAutocomplete
        ref={listRef}
        {...list}
        onAgentSelect={(name) => complete(`@${name}`)}
        onFileSelect={(file) => mentionFile(mentionPathOf(file))}
      />
    ),
  }
  return {
    open: trigger?.kind ?? null,
    overlay: trigger && lists?.[trigger.kind],
    updateAutocomplete,
    closeAutocomplete,
    onSelectionChange,
    handleKeyDown,
  }
}
