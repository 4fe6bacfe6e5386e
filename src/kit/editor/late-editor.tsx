import { useCallback, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react'
import { useLateModule } from '../../ui/late-module'
import type { ComposerEditorProps } from './composer-editor'
import type { ComposerEditorHandle } from './editor-types'
import { fullEditor } from './full-editor'
import { PlainEditor, type PlainEditorState } from './plain-editor'

/** The prompt editor of the first screen: a plain field until the full one is there, which then takes over text, caret and focus. */
export function LateEditor({ ref, ...props }: ComposerEditorProps) {
  const Editor = useLateModule(fullEditor, props.value !== '')?.ComposerEditor
  const [isComposing, setComposing] = useState(false)
  const isPlain = !Editor || isComposing
  const left = useRef<PlainEditorState | null>(null)
  const noteWhatIsLeft = useCallback((state: PlainEditorState) => void (left.current = state), [])

  // Whoever keeps the handle across a wait reaches the editor that is there afterwards.
  const current = useRef<ComposerEditorHandle>(null)
  const follow = useCallback((handle: ComposerEditorHandle | null) => void (current.current = handle ?? current.current), [])
  useImperativeHandle(ref, () => new Proxy({} as ComposerEditorHandle, { get: (_, name) => Reflect.get(current.current ?? {}, name) }), [])

  useLayoutEffect(() => {
    if (isPlain || !left.current || !current.current) return
    takeOver(current.current, left.current)
    left.current = null
  }, [isPlain])

  if (isPlain) return <PlainEditor {...props} ref={follow} onComposingChange={setComposing} onLeave={noteWhatIsLeft} />
  return <Editor {...props} ref={follow} />
}

function takeOver(editor: ComposerEditorHandle, { text, selection: { start, end }, isTyped, isFocused }: PlainEditorState): void {
  // What was typed can be undone, and goes on to be completed.
  if (isTyped) editor.replaceRange(0, Infinity, text, start, end)
  else editor.setValue(text)
  editor.setSelection(start, end)
  if (isFocused) editor.focus({ preventScroll: true })
}
