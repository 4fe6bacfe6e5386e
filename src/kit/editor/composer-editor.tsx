import type { EditorView } from '@codemirror/view'
import { type CSSProperties, type MouseEvent, type Ref, useCallback, useImperativeHandle, useLayoutEffect, useRef } from 'react'
import { textOf } from '../../lib/editor-text'
import { enterComposerField } from '../../shell/composer-fields'
import { mergeClassNames } from '../../ui/class-names'
import './composer-editor.css'
import { applyValue, configureEditor, createEditor, forgetUndoHistory } from './create-editor'
import { createEditorHandle } from './editor-handle'
import type { ComposerEditorHandle, ComposerEditorHandlers, ComposerLanguageContext } from './editor-types'
import { keepWithinAncestor } from './height-bound'
import { setLanguageContext } from './highlighting/decorations'

export type ComposerEditorProps = ComposerEditorHandlers & {
  ref?: Ref<ComposerEditorHandle>
  value: string
  languageContext?: ComposerLanguageContext
  placeholder?: string
  editable?: boolean
  spellCheck?: boolean
  autoCorrect?: string
  autoCapitalize?: string
  /** As high as its parent, whatever the text. */
  fillContainer?: boolean
  minLines?: number
  maxLines?: number
  /** An ancestor whose height also limits the editor, and the pixels that stay free in it. */
  boundSelector?: string
  boundGapPx?: number
  className?: string
  contentClassName?: string
  /** Whose text this is. Undo never brings back what was written under another key. */
  historyKey?: string | null
  'aria-label'?: string
  'aria-describedby'?: string
  'data-testid'?: string
  /** Only the composer says "true": that is where the window sends the focus and stray typing. */
  dataChatInput?: string
}

/** Plain text that is shown as light markdown, with chips for what it mentions. */
export function ComposerEditor(props: ComposerEditorProps) {
  const { ref, value, languageContext, placeholder = '', editable = true, historyKey, 'aria-label': label, 'aria-describedby': description } = props
  const { spellCheck = false, autoCorrect = 'off', autoCapitalize = 'none', dataChatInput = 'true' } = props
  const { fillContainer = false, minLines = 1, maxLines = 8, boundSelector, boundGapPx = 0 } = props
  const wrapperRef = useRef<HTMLDivElement>(null)
  const viewRef = useRef<EditorView | null>(null)
  const latest = useRef(props)
  /** Texts that were reported and have not come back as `value` yet. When they do, the user may have typed on. */
  const echoes = useRef<string[]>([])
  const hasOwnHistory = useRef(false)
  /** A value that came while an input method was writing. It is shown afterwards, unless the user has written on. */
  const withheld = useRef<string | null>(null)

  const showValue = useCallback((text: string) => {
    const view = viewRef.current
    withheld.current = null
    if (!view || text === textOf(view.state)) return
    if (view.composing) withheld.current = text
    else applyValue(view, text, hasOwnHistory.current, view.dom.contains(document.activeElement))
  }, [])

  useLayoutEffect(() => {
    latest.current = props
  })

  useLayoutEffect(() => {
    const view = createEditor(latest.current.value, () => ({
      ...latest.current,
      onChange(change) {
        withheld.current = null
        if (!change.fromValueProp) hasOwnHistory.current = true
        echoes.current = change.value === latest.current.value ? [] : [...echoes.current.slice(-16), change.value]
        latest.current.onChange(change)
      },
    }))
    viewRef.current = view
    wrapperRef.current?.append(view.dom)
    view.requestMeasure()
    const handle = createEditorHandle(() => view, showValue)
    const moveToEnd = () => {
      handle.setSelection(Infinity)
      handle.focus()
    }
    enterComposerField(view.contentDOM, {
      isEditable: () => !view.state.readOnly,
      focus: () => handle.focus(),
      focusAtEnd: moveToEnd,
      typeAtEnd(text) {
        moveToEnd()
        handle.insertText(text)
      },
    })
    return () => {
      viewRef.current = null
      view.destroy()
    }
  }, [showValue])

  useImperativeHandle(ref, () => createEditorHandle(() => viewRef.current, showValue), [showValue])

  useLayoutEffect(() => {
    const attributes = {
      spellcheck: String(spellCheck),
      autocorrect: autoCorrect,
      autocapitalize: autoCapitalize,
      ...(label && { 'aria-label': label }),
      ...(description && { 'aria-describedby': description }),
    }
    if (viewRef.current) configureEditor(viewRef.current, { editable, placeholder, attributes })
  }, [editable, placeholder, spellCheck, autoCorrect, autoCapitalize, label, description])

  useLayoutEffect(() => {
    viewRef.current?.dispatch({ effects: setLanguageContext.of(languageContext) })
  }, [languageContext])

  const shownKey = useRef(historyKey)
  useLayoutEffect(() => {
    if (shownKey.current === historyKey || !viewRef.current) return
    shownKey.current = historyKey
    hasOwnHistory.current = false
    echoes.current = []
    withheld.current = null
    // Even under an input method: its next letter would carry the old text over to the new owner.
    applyValue(viewRef.current, latest.current.value, false)
    forgetUndoHistory(viewRef.current)
  }, [historyKey])

  useLayoutEffect(() => {
    const echo = echoes.current.lastIndexOf(value)
    echoes.current = echo < 0 ? [] : echoes.current.slice(echo + 1)
    if (echo < 0) showValue(value)
  }, [value, showValue])

  useLayoutEffect(() => {
    if (fillContainer || !boundSelector || !wrapperRef.current || !viewRef.current) return
    return keepWithinAncestor(wrapperRef.current, viewRef.current.scrollDOM, boundSelector, boundGapPx)
  }, [fillContainer, boundSelector, boundGapPx])

  /** The padding around the text belongs to the field. */
  const pressBesideText = (event: MouseEvent) => {
    const view = viewRef.current
    if (!view || event.target !== event.currentTarget) return
    event.preventDefault()
    view.dispatch({ selection: { anchor: view.posAtCoords({ x: event.clientX, y: event.clientY }, false) } })
    view.focus()
  }

  return (
    <div
      ref={wrapperRef}
      data-chat-input={dataChatInput}
      data-testid={props['data-testid']}
      data-fill={fillContainer || undefined}
      className={mergeClassNames('mv-prompt min-w-0 cursor-text text-markdown', props.className, props.contentClassName)}
      style={{ '--mv-prompt-min-lines': minLines, '--mv-prompt-max-lines': maxLines } as CSSProperties}
      onMouseDown={pressBesideText}
      // The editor reads the input method's last letters after this event.
      onCompositionEnd={() => setTimeout(() => withheld.current !== null && showValue(withheld.current))}
    />
  )
}
