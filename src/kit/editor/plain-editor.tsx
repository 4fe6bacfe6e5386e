/*
 * Puts a prompt field on a bare textarea that React renders but doesn't control. Text from the
 * value prop goes in through given, typed text comes out through report, and the handle offered to
 * the parent works on the same field. Layout effects set the text and the caret; a later effect
 * adds native listeners that answer typing ahead of React. Those listeners read their callbacks
 * from latest, so they can stay in place while the props change.
 */
import { type CSSProperties, type MouseEvent, useEffect, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react'
import { enterComposerField } from '../../shell/composer-fields'
import { mergeClassNames } from '../../ui/class-names'
import { answerNamelessKeys } from '../../ui/nameless-keys'
import type { ComposerEditorProps } from './composer-editor'
import './composer-editor.css'
import { keepWithinAncestor } from './height-bound'
import { createPlainField, growsByItself, followText } from './plain-field'

type PlainEditorProps = ComposerEditorProps & {
  /** An input method is writing: nothing may take the field's place. */
  onComposingChange(isComposing: boolean): void
}

/** Looks and answers like the prompt editor, without its styling, chips and library. */
export function PlainEditor(props: PlainEditorProps) {
  const { ref, value, historyKey, editable = true, fillContainer = false, minLines = 1, maxLines = 8 } = props
  const { boundSelector, boundGapPx = 0 } = props
  const wrapperRef = useRef<HTMLDivElement>(null)
  const fieldRef = useRef<HTMLTextAreaElement>(null)
  // Kept from the first render, because React writes a changed defaultValue into the element,
  // which would alter a field that nobody has typed in yet. Later values go through given.
  const [firstValue] = useState(value)
  const latest = useRef(props)
  const isComposing = useRef(false)
  // Has no dependencies and stands before the other effects, so that they already find the props
  // of this render in latest.
  useLayoutEffect(() => {
    latest.current = props
  })

  // oxlint-disable-next-line react/refs -- they are read when something happens
  const [{ handle, given, report }] = useState(() =>
    createPlainField(
      () => fieldRef.current,
      () => latest.current,
      isComposing,
    ),
  )
  useImperativeHandle(ref, () => handle, [handle])

  const shownKey = useRef(historyKey)
  // The key is compared with the one last shown, since this also runs when only the value changes.
  // On mount both are equal, so the first value goes to takeProperty.
  useLayoutEffect(() => {
    if (shownKey.current === historyKey) return given.takeProperty(value)
    shownKey.current = historyKey
    given.changeOwner(value)
  }, [given, value, historyKey])

  // Runs again with fillContainer because the hidden copy behind the field may only then be
  // rendered, and has to be given the text.
  useLayoutEffect(() => {
    followText(fieldRef.current!, latest.current)
    if (fillContainer || !boundSelector) return
    return keepWithinAncestor(wrapperRef.current!, fieldRef.current!, boundSelector, boundGapPx)
  }, [fillContainer, boundSelector, boundGapPx])

  useLayoutEffect(() => {
    const field = fieldRef.current!
    const focusAtEnd = () => {
      handle.setSelection(Infinity)
      handle.focus()
    }
    handle.setSelection(Infinity)
    enterComposerField(field, {
      isEditable: () => !field.readOnly,
      isEmpty: () => field.value === '',
      focusAtEnd,
      type(text) {
        // Collapsing the selection to its end keeps what was selected: with 2 to 5 selected, the
        // text goes in at 5 and replaces nothing.
        handle.setSelection(handle.getSelection().end)
        handle.insertText(text)
      },
    })
  }, [handle])

  // On the field itself, as in the full editor: a key that is taken reaches nothing around it.
  useEffect(() => {
    const field = fieldRef.current!
    let isEnterAnswered = false
    const answerKey = (event: KeyboardEvent) => {
      isEnterAnswered = event.key === 'Enter'
      if (latest.current.onKeyDown?.(event) === true) event.preventDefault()
    }
    // Some keyboards on a screen name no key, and only write the new line.
    const answerNewLine = (event: InputEvent) => {
      // An Enter that had its name was answered at keydown already. Otherwise the event dispatched
      // here passes answerFirst, as Enter is no letter, and reaches answerKey on the field; if
      // that takes it, dispatchEvent returns false and no line break is written.
      if (event.inputType !== 'insertLineBreak' || isEnterAnswered || isComposing.current) return
      const key = new KeyboardEvent('keydown', { key: 'Enter', keyCode: 13, bubbles: true, cancelable: true })
      if (!field.dispatchEvent(key)) event.preventDefault()
    }
    // Some input methods begin the next syllable in the moment they end one.
    let compositionEnd: ReturnType<typeof setTimeout> | undefined
    const startComposing = () => {
      // The end of a composition waits for a timer, so a start that follows at once cancels it and
      // isComposing stays true in between.
      clearTimeout(compositionEnd)
      isComposing.current = true
      latest.current.onComposingChange(true)
    }
    const endComposing = () => {
      isComposing.current = false
      given.showWithheld()
      latest.current.onComposingChange(false)
    }
    const listening = new AbortController()
    const { signal } = listening
    field.addEventListener('keydown', answerKey, { signal })
    field.addEventListener('beforeinput', answerNewLine, { signal })
    // React would search the page for listeners, up to sixteen times for each letter.
    const answerFirst = (event: Event) => {
      if (event.target !== field || event.defaultPrevented) return
      if (event.type === 'keydown' && !isLetter(event as KeyboardEvent)) return
      // Stopped on its way down from the window, the event doesn't reach the listener on the field
      // either, which is why the keydown of a letter is passed to answerKey here. Other keys have
      // returned above and are answered on the field.
      event.stopPropagation()
      if (event.type === 'keydown') answerKey(event as KeyboardEvent)
      if (event.type === 'keyup') latest.current.onKeyUp?.(event as KeyboardEvent)
      if (event.type === 'compositionstart') startComposing()
      if (event.type === 'compositionend') compositionEnd = setTimeout(endComposing)
      if (event.type !== 'input') return
      const { data, inputType } = event as InputEvent
      const fromPaste = inputType === 'insertFromPaste'
      report({ insertedText: data ?? '', fromPaste, fromValueProp: false }, !fromPaste)
    }
    for (const type of ['keydown', 'keypress', 'compositionstart', 'compositionupdate', 'compositionend', 'textInput', 'input', 'keyup']) {
      window.addEventListener(type, answerFirst, { capture: true, signal })
    }
    const stopAnswering = answerNamelessKeys(field, answerFirst)
    // The document tells of selections anywhere in the page, so they count only while the field
    // has the focus.
    const noteSelection = () => document.activeElement === field && latest.current.onSelectionChange?.(handle.getSelection())
    document.addEventListener('selectionchange', noteSelection, { signal })
    return () => {
      listening.abort()
      stopAnswering()
    }
  }, [handle, given, report])

  const pressBesideText = (event: MouseEvent) => {
    if (event.target !== event.currentTarget) return
    event.preventDefault()
    handle.focus({ preventScroll: true })
  }

  return (
    <div
      ref={wrapperRef}
      data-chat-input={props.dataChatInput ?? 'true'}
      data-fill={fillContainer || undefined}
      data-has-room={minLines > 1 || undefined}
      className={mergeClassNames('mv-prompt min-w-0 cursor-text text-markdown', props.className, props.contentClassName)}
      style={{ '--mv-prompt-min-lines': minLines, '--mv-prompt-max-lines': maxLines } as CSSProperties}
      onMouseDown={pressBesideText}
    >
      <textarea
        ref={fieldRef}
        rows={minLines}
        defaultValue={firstValue}
        readOnly={!editable}
        aria-label={props['aria-label']}
        aria-describedby={props['aria-describedby']}
        placeholder={props.placeholder}
        spellCheck={props.spellCheck ?? false}
        autoCorrect={props.autoCorrect ?? 'off'}
        autoCapitalize={props.autoCapitalize ?? 'none'}
        onFocus={({ nativeEvent }) => props.onFocus?.(nativeEvent)}
        onBlur={({ nativeEvent }) => props.onBlur?.(nativeEvent)}
        onPaste={({ nativeEvent }) => props.onPaste?.(nativeEvent)}
      />
      {!growsByItself && !fillContainer && <div aria-hidden="true" className="mv-prompt-copy" />}
    </div>
  )
}

/** What is typed is for the text alone. Many keyboards on a screen don't say which letter it is. */
function isLetter({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
  // Shift is not asked about, so 'A' counts like 'a', while 'Enter' and Ctrl+B don't and go their
  // ordinary way through the page.
  return (key.length === 1 || key === 'Unidentified') && !ctrlKey && !metaKey && !altKey
}
