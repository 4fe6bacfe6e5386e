import type { ComposerEditorChange, ComposerEditorHandle } from './editor-types'
import { fullEditor } from './full-editor'
import { GivenText } from './given-text'
import { HeldHeight } from './held-height'
import { moveMark } from './text-mark'

type Edit = Pick<ComposerEditorChange, 'insertedText' | 'fromPaste' | 'fromValueProp'>
type Owner = { value: string; placeholder?: string; onChange(change: ComposerEditorChange): void }

/** In other browsers a copy of the text that nobody sees, behind the field, makes it as high. */
export const growsByItself = typeof CSS !== 'undefined' && CSS.supports('field-sizing', 'content')

/** What has to change with the text. */
export function followText(field: HTMLTextAreaElement, { placeholder = '' }: Pick<Owner, 'placeholder'>): void {
  // The blank gives a last line that is empty its height.
  if (field.nextElementSibling) field.nextElementSibling.textContent = `${field.value} `
  // While there is one the browser styles it anew at each letter, even unseen.
  if (field.value !== '') field.removeAttribute('placeholder')
  else if (field.placeholder !== placeholder) field.placeholder = placeholder
}

/** What a text area needs to answer like the prompt editor. `getOwner` is asked at every change. */
export function createPlainField(
  getField: () => HTMLTextAreaElement | null,
  getOwner: () => Owner,
  composing: { /** An input method is writing. */ current: boolean },
) {
  let reported = getOwner().value
  const height = new HeldHeight()
  const given = new GivenText({
    getText: () => handle.getValue(),
    isComposing: () => composing.current,
    show(text) {
      // Not every browser tells of the end that this brings.
      composing.current = false
      const field = getField()
      if (field) replaceText(field, text)
      report({ insertedText: text, fromPaste: false, fromValueProp: true })
    },
  })

  function report(edit: Edit, isTyped = false): void {
    const field = getField()
    if (!field) return
    const { value, selectionStart: start, selectionEnd: end } = field
    // An input method that ends tells once more what it has written. By then the message may have been sent.
    if (value === reported) return
    reported = value
    if (growsByItself && isTyped) height.noteLetter(field)
    else height.release()
    void fullEditor.load()
    const owner = getOwner()
    followText(field, owner)
    owner.onChange({ value: given.noteChange(value, owner.value), selection: { start, end }, ...edit })
  }

  function replace(from: number, to: number, text: string, fromPaste: boolean, start?: number, end = start): void {
    const field = getField()
    if (!field) return
    const { length } = field.value
    field.setRangeText(text, Math.min(from, length), Math.min(Math.max(from, to), length), 'end')
    if (start !== undefined) handle.setSelection(start, end)
    // The browser only follows the caret of what is typed.
    if (field.selectionEnd === field.value.length) field.scrollTop = field.scrollHeight
    report({ insertedText: text, fromPaste, fromValueProp: false })
  }

  const handle: ComposerEditorHandle = {
    focus: (options) => getField()?.focus(options),
    blur: () => getField()?.blur(),
    isFocused: () => getField()?.matches(':focus') ?? false,
    getValue: () => getField()?.value ?? '',
    setValue: (text) => given.show(text),
    getText: (from, to) => handle.getValue().slice(from, to),
    getSelection: () => ({ start: getField()?.selectionStart ?? 0, end: getField()?.selectionEnd ?? 0 }),
    setSelection(start, end = start) {
      const { length } = handle.getValue()
      getField()?.setSelectionRange(Math.min(start, length), Math.min(end, length))
    },
    selectAll: () => getField()?.select(),
    insertText(text, { asPaste = false } = {}) {
      const { start, end } = handle.getSelection()
      if (text) replace(start, end, text, asPaste)
    },
    replaceRange: (from, to, text, start, end) => replace(from, to, text, false, start, end),
    caretCoords: () => null,
    getScrollDOM: getField,
  }
  return { handle, given, report }
}

/** The next letter still belongs where the caret is. In a field that nobody writes in one goes on behind the text. */
function replaceText(field: HTMLTextAreaElement, text: string): void {
  const { value: old, selectionStart, selectionEnd } = field
  const isInUse = old !== '' && field === document.activeElement
  const move = (at: number) => (isInUse ? Math.min(text.length, moveMark({ text: old, at }, text).at) : text.length)
  field.value = text
  field.setSelectionRange(move(selectionStart), move(selectionEnd))
  if (field.selectionEnd === text.length) field.scrollTop = field.scrollHeight
}
