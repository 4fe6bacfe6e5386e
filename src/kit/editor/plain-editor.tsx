import { type CSSProperties, type MouseEvent, useCallback, useEffect, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react'
import { enterComposerField } from '../../shell/composer-fields'
import { mergeClassNames } from '../../ui/class-names'
import type { ComposerEditorProps } from './composer-editor'
import './composer-editor.css'
import type { ComposerEditorChange, ComposerEditorHandle, EditorSelection } from './editor-types'
import { fullEditor } from './full-editor'

export type PlainEditorState = { text: string; selection: EditorSelection; isTyped: boolean; isFocused: boolean }

type PlainEditorProps = ComposerEditorProps & {
  /** An input method is writing: nothing may take the field's place. */
  onComposingChange(isComposing: boolean): void
  onLeave(state: PlainEditorState): void
}

type Edit = Pick<ComposerEditorChange, 'insertedText' | 'fromPaste' | 'fromValueProp'>

/** Looks and answers like the prompt editor, without its styling, chips and library. */
export function PlainEditor(props: PlainEditorProps) {
  const { ref, value, historyKey, editable = true, fillContainer = false, minLines = 1, maxLines = 8, onComposingChange, onLeave } = props
  const fieldRef = useRef<HTMLTextAreaElement>(null)
  const [firstValue] = useState(value)
  const latest = useRef(props)
  const isTyped = useRef(false)
  useLayoutEffect(() => {
    latest.current = props
  })

  const report = useCallback((edit: Edit) => {
    const { value: text, selectionStart: start, selectionEnd: end } = fieldRef.current!
    isTyped.current = !edit.fromValueProp
    void fullEditor.load()
    latest.current.onChange({ value: text, selection: { start, end }, ...edit })
  }, [])
  // oxlint-disable-next-line react/refs -- the handle reads them when it is called
  const [handle] = useState(() => createPlainHandle(() => fieldRef.current, report))
  useImperativeHandle(ref, () => handle, [handle])
  useLayoutEffect(() => handle.setValue(value), [handle, value, historyKey])

  useLayoutEffect(() => {
    const field = fieldRef.current!
    const focusAtEnd = () => {
      handle.setSelection(Infinity)
      handle.focus()
    }
    handle.setSelection(Infinity)
    enterComposerField(field, {
      isEditable: () => !field.readOnly,
      focusAtEnd,
      typeAtEnd(text) {
        focusAtEnd()
        handle.insertText(text)
      },
    })
    return () => {
      const selection = { start: field.selectionStart, end: field.selectionEnd }
      onLeave({ text: field.value, selection, isTyped: isTyped.current, isFocused: document.activeElement === field })
    }
  }, [handle, onLeave])

  // On the field itself, as in the full editor: a key that is taken reaches nothing around it.
  useEffect(() => {
    const field = fieldRef.current!
    const answerKey = (event: KeyboardEvent) => void (latest.current.onKeyDown?.(event) === true && event.preventDefault())
    field.addEventListener('keydown', answerKey)
    return () => field.removeEventListener('keydown', answerKey)
  }, [])

  // Some input methods begin the next syllable in the moment they end one.
  const compositionEnd = useRef<ReturnType<typeof setTimeout>>(undefined)
  const pressBesideText = (event: MouseEvent) => {
    if (event.target !== event.currentTarget) return
    event.preventDefault()
    handle.focus({ preventScroll: true })
  }

  return (
    <div
      data-chat-input={props.dataChatInput ?? 'true'}
      data-fill={fillContainer || undefined}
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
        onInput={({ nativeEvent: { data, inputType } }) => {
          report({ insertedText: data ?? '', fromPaste: inputType === 'insertFromPaste', fromValueProp: false })
        }}
        onSelect={() => props.onSelectionChange?.(handle.getSelection())}
        onKeyUp={({ nativeEvent }) => props.onKeyUp?.(nativeEvent)}
        onFocus={({ nativeEvent }) => props.onFocus?.(nativeEvent)}
        onBlur={({ nativeEvent }) => props.onBlur?.(nativeEvent)}
        onPaste={({ nativeEvent }) => props.onPaste?.(nativeEvent)}
        onCompositionStart={() => {
          clearTimeout(compositionEnd.current)
          onComposingChange(true)
        }}
        onCompositionEnd={() => (compositionEnd.current = setTimeout(() => onComposingChange(false)))}
      />
    </div>
  )
}

function createPlainHandle(getField: () => HTMLTextAreaElement | null, report: (edit: Edit) => void): ComposerEditorHandle {
  function replace(from: number, to: number, text: string, edit: Partial<Edit>, start?: number, end = start): void {
    const field = getField()
    if (!field) return
    const { length } = field.value
    field.setRangeText(text, Math.min(from, length), Math.min(Math.max(from, to), length), 'end')
    if (start !== undefined) handle.setSelection(start, end)
    report({ insertedText: text, fromPaste: false, fromValueProp: false, ...edit })
  }

  const handle: ComposerEditorHandle = {
    focus: (options) => getField()?.focus(options),
    blur: () => getField()?.blur(),
    isFocused: () => getField()?.matches(':focus') ?? false,
    getValue: () => getField()?.value ?? '',
    setValue(text) {
      if (text !== handle.getValue()) replace(0, Infinity, text, { fromValueProp: true })
    },
    getText: (from, to) => handle.getValue().slice(from, to),
    getSelection: () => ({ start: getField()?.selectionStart ?? 0, end: getField()?.selectionEnd ?? 0 }),
    setSelection(start, end = start) {
      const { length } = handle.getValue()
      getField()?.setSelectionRange(Math.min(start, length), Math.min(end, length))
    },
    selectAll: () => getField()?.select(),
    insertText(text, { asPaste = false } = {}) {
      const { start, end } = handle.getSelection()
      if (text) replace(start, end, text, { fromPaste: asPaste })
    },
    replaceRange: (from, to, text, start, end) => replace(from, to, text, {}, start, end),
    caretCoords: () => null,
    getScrollDOM: getField,
  }
  return handle
}
