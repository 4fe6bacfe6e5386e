/*
 * Holds one CodeMirror view in a React component and carries props into it and events out of it.
 * The view is created in a layout effect and outlives renders, so its handlers read the newest
 * props from a ref. The effects run in the order in which they stand: first the props are stored,
 * then the view is created, then settings, language context, owner and value are applied. Text
 * from outside goes through one GivenText, which writes it into the view by the `show` callback
 * below.
 */
import type { EditorView } from '@codemirror/view'
import { type CSSProperties, type MouseEvent, type Ref, useCallback, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react'
import { textOf } from '../../lib/editor-text'
import { enterComposerField } from '../../shell/composer-fields'
import { mergeClassNames } from '../../ui/class-names'
import './composer-editor.css'
import { applyValue, configureEditor, createEditor, forgetUndoHistory } from './create-editor'
import { createEditorHandle } from './editor-handle'
import type { ComposerEditorHandle, ComposerEditorHandlers, ComposerLanguageContext } from './editor-types'
import { GivenText } from './given-text'
import { keepWithinAncestor } from './height-bound'
import { setLanguageContext } from './highlighting/decorations'
import { noteLeftPlace } from './left-places'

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
  const {
    ref,
    value,
    languageContext,
    placeholder = '',
    editable = true,
    historyKey,
    'aria-label': label,
    'aria-describedby': description,
  } = props
  const { spellCheck = false, autoCorrect = 'off', autoCapitalize = 'none', dataChatInput = 'true' } = props
  const { fillContainer = false, minLines = 1, maxLines = 8, boundSelector, boundGapPx = 0 } = props
  const wrapperRef = useRef<HTMLDivElement>(null)
  const viewRef = useRef<EditorView | null>(null)
  const latest = useRef(props)
  // The key of the text that the view holds now. After a render with a new `historyKey` it is
  // still the old one, until the effect for the owner has run.
  const shownKey = useRef(historyKey)
  // True once somebody has edited this owner's text. Before that a given value is no undo step, so
  // undo can't go back to the text before it.
  const hasOwnHistory = useRef(false)
  const [given] = useState(
    // oxlint-disable-next-line react/refs -- they are read when a text is given
    () =>
      new GivenText({
        getText: () => textOf(viewRef.current!.state),
        isComposing: () => viewRef.current!.composing,
        show(text, isOthers) {
          const view = viewRef.current
          if (!view) return
          // Only the same owner's text in a focused editor keeps the caret where it was in the
          // words. In other cases applyValue chooses a new place.
          const isInUse = !isOthers && view.dom.contains(document.activeElement)
          // On Android an input method would write its word once more. The keyboard on the screen stays.
          if (isInUse && view.composing) {
            view.contentDOM.blur()
            view.focus()
          }
          applyValue(view, text, hasOwnHistory.current, isInUse, isOthers ? shownKey.current : null)
        },
      }),
  )
  const showValue = useCallback((text: string) => viewRef.current && given.show(text), [given])

  useLayoutEffect(() => {
    // Without dependencies this runs after every render, and it stands first so that the effects
    // below already find the new props.
    latest.current = props
  })

  useLayoutEffect(() => {
    // The last argument is a function that is asked at each event. Passing the handlers themselves
    // would tie the view to those of the first render.
    const view = createEditor(latest.current.value, shownKey.current, () => ({
      ...latest.current,
      onChange(change) {
        // `fromValueProp` is true only if all edits of the update came from applyValue, so a given
        // text does not count as the user's own history.
        if (!change.fromValueProp) hasOwnHistory.current = true
        // The parent receives what noteChange returns, which takes the place of the editor's raw
        // value.
        const value = given.noteChange(change.value, latest.current.value)
        latest.current.onChange({ ...change, value })
      },
    }))
    viewRef.current = view
    // React renders no children into the wrapper, so it leaves the appended element alone.
    wrapperRef.current?.append(view.dom)
    // On Android the page hears nothing of what an input method does here. The editor reads its last letters after this event.
    const { editContext = null } = view.contentDOM as { editContext?: EventTarget | null }
    // The timer may fire after the unmount; the cleared `viewRef` then makes it do nothing.
    const showLater = () => setTimeout(() => viewRef.current && given.showWithheld())
    ;(editContext ?? view.contentDOM).addEventListener('compositionend', showLater)
    view.requestMeasure()
    const handle = createEditorHandle(() => view, showValue)
    const moveToEnd = () => {
      handle.setSelection(Infinity)
      handle.focus()
    }
    enterComposerField(view.contentDOM, {
      isEditable: () => !view.state.readOnly,
      isEmpty: () => view.state.doc.length === 0,
      focus: () => handle.focus(),
      focusAtEnd: moveToEnd,
      type(text) {
        handle.setSelection(handle.getSelection().end)
        handle.insertText(text)
      },
    })
    return () => {
      // Cleared before the view is destroyed, so that the exposed handle and the timer find none
      // from here on.
      viewRef.current = null
      noteLeftPlace(shownKey.current, view.state)
      view.destroy()
    }
  }, [showValue, given])

  // The handle looks the view up at each use, and so need not be replaced when the view is.
  useImperativeHandle(ref, () => createEditorHandle(() => viewRef.current, showValue), [showValue])

  useLayoutEffect(() => {
    const attributes = {
      spellcheck: String(spellCheck),
      autocorrect: autoCorrect,
      autocapitalize: autoCapitalize,
      ...(label && { 'aria-label': label }),
      ...(description && { 'aria-describedby': description }),
    }
    // configureEditor replaces all settings together, so a change of one has to bring the others
    // along.
    if (viewRef.current) configureEditor(viewRef.current, { editable, placeholder, attributes })
  }, [editable, placeholder, spellCheck, autoCorrect, autoCapitalize, label, description])

  useLayoutEffect(() => {
    viewRef.current?.dispatch({ effects: setLanguageContext.of(languageContext) })
  }, [languageContext])

  useLayoutEffect(() => {
    // The keys are equal on mount, so only a later change of owner goes on.
    if (shownKey.current === historyKey || !viewRef.current) return
    // This must come before `shownKey` changes, or the old text's place would be stored under the
    // new key. The whole effect stands before the one that hands over `value`, so that the new
    // text finds the new owner and no undo steps of the old one.
    noteLeftPlace(shownKey.current, viewRef.current.state)
    shownKey.current = historyKey
    hasOwnHistory.current = false
    given.changeOwner(latest.current.value)
    forgetUndoHistory(viewRef.current)
  }, [historyKey, given])

  // Runs only when the value differs from that of the last render. A parent that answers an edit
  // with the same value does not come through here.
  useLayoutEffect(() => given.takeProperty(value), [value, given])

  useLayoutEffect(() => {
    // An editor that fills its parent has its height from there, so the bound is ignored.
    if (fillContainer || !boundSelector || !wrapperRef.current || !viewRef.current) return
    // What this returns serves as the cleanup of the effect.
    return keepWithinAncestor(wrapperRef.current, viewRef.current.scrollDOM, boundSelector, boundGapPx)
  }, [fillContainer, boundSelector, boundGapPx])

  /** The padding around the text belongs to the field. */
  const pressBesideText = (event: MouseEvent) => {
    const view = viewRef.current
    // A press on the text itself has another target and is left to the editor.
    if (!view || event.target !== event.currentTarget) return
    // Otherwise the browser's own handling of the press could move the focus away again.
    event.preventDefault()
    // With `false` the editor gives the nearest position for a point outside the text, where it
    // would else give null.
    view.dispatch({ selection: { anchor: view.posAtCoords({ x: event.clientX, y: event.clientY }, false) } })
    view.focus()
  }

  return (
    <div
      ref={wrapperRef}
      data-chat-input={dataChatInput}
      data-testid={props['data-testid']}
      data-fill={fillContainer || undefined}
      data-has-room={minLines > 1 || undefined}
      className={mergeClassNames('mv-prompt min-w-0 cursor-text text-markdown', props.className, props.contentClassName)}
      style={{ '--mv-prompt-min-lines': minLines, '--mv-prompt-max-lines': maxLines } as CSSProperties}
      onMouseDown={pressBesideText}
    />
  )
}
