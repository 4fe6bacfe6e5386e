import { useCallback, useEffect, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { createPauseTimer } from '../../lib/pause-timer'
import { useLateModule } from '../../ui/late-module'
import { openLayers } from '../../ui/open-layers'
import type { ComposerEditorProps } from './composer-editor'
import type { ComposerEditorChange, ComposerEditorHandle } from './editor-types'
import { fullEditor } from './full-editor'
import { PlainEditor } from './plain-editor'
import { findTriggerIn } from './suggestions/triggers'

type LateEditorProps = ComposerEditorProps & {
  /** The plain field stays until there is something in the text that only the full editor shows: it answers a key much sooner. */
  prefersPlain?: boolean
}

/** In milliseconds after a key. A new field sets the keyboard on a screen back to its letters, which nobody wants within a word. */
const pauseBeforeChange = 300

/** The prompt editor of the first screen: a plain field until the full one is there, which then takes over text, caret and focus. */
export function LateEditor({ ref, prefersPlain = false, ...props }: LateEditorProps) {
  const { value, languageContext } = props
  const Editor = useLateModule(fullEditor, value !== '')?.ComposerEditor
  const [isPlain, setPlain] = useState(() => !fullEditor.get() || (prefersPlain && !fullEditor.get()!.isStyled(value, languageContext)))
  /** For a moment both are there. Without a field that has the focus the keyboard on a screen would go. */
  const [isChanging, setChanging] = useState(false)
  const handles = useRef<{ plain: ComposerEditorHandle | null; full: ComposerEditorHandle | null }>({ plain: null, full: null })
  const current = useRef<'plain' | 'full'>(isPlain ? 'plain' : 'full')
  const latest = useRef({ prefersPlain, languageContext })
  const isComposing = useRef(false)
  const isTyped = useRef(false)
  /** What was opened from the field, such as a dialog, gives the focus back to it. */
  const hasLentFocus = useRef(false)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useLayoutEffect(() => {
    latest.current = { prefersPlain, languageContext }
  })

  // Whoever keeps the handle across a wait reaches the editor that is there afterwards. That of one that has gone does nothing.
  useImperativeHandle(ref, () => {
    return new Proxy({} as ComposerEditorHandle, { get: (_, name) => Reflect.get(handles.current[current.current] ?? {}, name) })
  }, [])
  const followPlain = useCallback((handle: ComposerEditorHandle | null) => void (handle && (handles.current.plain = handle)), [])
  const followFull = useCallback((handle: ComposerEditorHandle | null) => void (handle && (handles.current.full = handle)), [])

  const choose = useCallback(function chooseNow() {
    const { prefersPlain, languageContext } = latest.current
    const [library, from] = [fullEditor.get(), handles.current[current.current]]
    if (!library || !from || isComposing.current) return
    const [text, isFocused] = [from.getValue(), holdsFocus(from)]
    // The full editor stays for as long as the same message is written.
    const isKept = current.current === 'full' && (text !== '' || isFocused)
    const wanted = isKept || !prefersPlain || library.isStyled(text, languageContext) ? 'full' : 'plain'
    if (wanted === current.current) return
    if (hasLentFocus.current && document.querySelector(openLayers)) {
      timer.current = setTimeout(chooseNow, pauseBeforeChange)
      return
    }
    // A list of suggestions belongs to the field that it was opened from.
    if (prefersPlain && isFocused && findTriggerIn(from, from.getSelection().start)) return
    flushSync(() => setChanging(true))
    current.current = wanted
    takeOver(handles.current[wanted]!, from, isTyped.current)
    flushSync(() => {
      setPlain(wanted === 'plain')
      setChanging(false)
    })
  }, [])

  // oxlint-disable-next-line react/refs -- they are read when the pause comes
  const [typing] = useState(() => createPauseTimer(pauseBeforeChange, choose))
  const stopWaiting = useCallback(() => {
    clearTimeout(timer.current)
    typing.stop()
  }, [typing])
  const chooseSoon = useCallback(() => {
    const editor = handles.current[current.current]
    stopWaiting()
    if (latest.current.prefersPlain && editor && holdsFocus(editor)) typing.note()
    else timer.current = setTimeout(choose)
  }, [choose, stopWaiting, typing])
  useEffect(() => fullEditor.subscribe(choose), [choose])
  useEffect(() => {
    chooseSoon()
    return stopWaiting
  }, [chooseSoon, stopWaiting, prefersPlain, languageContext])

  const common = {
    ...props,
    onChange(change: ComposerEditorChange) {
      isTyped.current = !change.fromValueProp
      props.onChange(change)
      if (!prefersPlain) return
      if (change.fromValueProp) chooseSoon()
      else typing.note()
    },
    onBlur(event: FocusEvent) {
      props.onBlur?.(event)
      hasLentFocus.current = event.relatedTarget instanceof Element && event.relatedTarget.closest(openLayers) !== null
      if (prefersPlain) chooseSoon()
    },
  }
  const noteComposing = (isNow: boolean) => {
    isComposing.current = isNow
    if (!isNow) chooseSoon()
  }
  return (
    <>
      {(isPlain || isChanging) && <PlainEditor {...common} ref={followPlain} onComposingChange={noteComposing} />}
      {Editor && (!isPlain || isChanging) && <Editor {...common} ref={followFull} />}
    </>
  )
}

/** Also while another window is in front. */
function holdsFocus(editor: ComposerEditorHandle): boolean {
  return editor.getScrollDOM()?.contains(document.activeElement) ?? false
}

/** The former one is read only now: drawing the other ran what else was due, such as an opened file that takes the focus. */
function takeOver(editor: ComposerEditorHandle, former: ComposerEditorHandle, isTyped: boolean): void {
  const [text, { start, end }, isFocused] = [former.getValue(), former.getSelection(), holdsFocus(former)]
  // What was typed can be undone, and goes on to be completed.
  if (isTyped && isFocused) editor.replaceRange(0, Infinity, text, start, end)
  else editor.setValue(text)
  editor.setSelection(start, end)
  if (isFocused) editor.focus({ preventScroll: true })
}
