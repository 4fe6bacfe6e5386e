import { closeSearchPanel, openSearchPanel, searchPanelOpen } from '@codemirror/search'
import { EditorState, type Extension, type StateEffect } from '@codemirror/state'
import { EditorView, lineNumbers, type ViewUpdate } from '@codemirror/view'
import { type CSSProperties, useEffect, useId, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { useI18n } from '../../i18n/i18n-provider'
import { textOf } from '../../lib/editor-text'
import { markdownSyntaxVariables } from '../../markdown/code/syntax-variables'
import { useUIStore } from '../../shell/ui-store'
import { useThemeSystem } from '../../theme/theme-system'
import { mergeClassNames } from '../../ui/class-names'
import { type BlockWidget, blockWidgets, placeOfWidget, type WidgetPlaces } from '../../kit/editor/block-widgets'
import './code-editor.css'
import { createView, type EditorParts, replaceParts } from './create-view'
import { highlightedLines } from './highlighted-lines'
import { colorWhatIsInSight, OutsideText } from './outside-text'
import type { OwnerCommands } from './owner-commands'
import { searching } from './search/searching'
import { publishTextEdges } from './text-edges'
import { useVimKeys } from './vim/use-vim-keys'

type CodeEditorProps = {
  value: string
  /** Gets the whole text after every change. Handing it on costs nothing, looking at its characters does: see `textOf`. */
  onChange: (text: string) => void
  /** Another list than last time takes its place, so keep it while nothing changes. */
  extensions?: Extension
  className?: string
  readOnly?: boolean
  lineNumbersConfig?: Parameters<typeof lineNumbers>[0]
  /** Drawn as selected, counted from 1. */
  highlightLines?: { start: number; end: number }
  onViewReady?: (view: EditorView) => void
  /** The view must not be used afterwards. */
  onViewDestroy?: () => void
  blockWidgets?: readonly BlockWidget[]
  enableSearch?: boolean
  searchOpen?: boolean
  onSearchOpenChange?: (isOpen: boolean) => void
  vimMode?: boolean
  /** Takes the editor out of the page. Its text, selection and undo history live on. */
  detached?: boolean
  /** What commands of the vim keys ask for. */
  onSave?: OwnerCommands['save']
  onClose?: OwnerCommands['close']
  ariaLabel?: string
}

const nothing: Extension = []
const noWidgets: readonly BlockWidget[] = []

/** Edits a text as code. Undo history and selection live as long as the component: give it another key for another file. */
export function CodeEditor(props: CodeEditorProps) {
  const { value, extensions = nothing, readOnly = false, lineNumbersConfig, highlightLines, ariaLabel } = props
  const { blockWidgets: widgets = noWidgets, enableSearch = false, searchOpen, vimMode = false, detached = false } = props
  const { t } = useI18n()
  const tabHintId = useId()
  const outerRef = useRef<HTMLDivElement>(null)
  const viewRef = useRef<EditorView | null>(null)
  const outsideText = useRef<OutsideText | null>(null)
  const scrollPlace = useRef<StateEffect<unknown> | undefined>(undefined)
  const latest = useRef(props)
  const [places] = useState<WidgetPlaces>(() => new Map())
  const { currentTheme } = useThemeSystem()
  const fontSize = useUIStore((state) => state.editorFontSize)
  const vim = useVimKeys(vimMode)

  // What is typed before the vim keys have come would be taken for text.
  const isEditable = !readOnly && !vim.isComing
  const [start, end] = [highlightLines?.start, highlightLines?.end]
  const parts: EditorParts = {
    lineNumbers: useMemo(() => lineNumbers(lineNumbersConfig), [lineNumbersConfig]),
    vim: vim.extension,
    editing: useMemo(() => editing(isEditable, tabHintId, ariaLabel), [isEditable, tabHintId, ariaLabel]),
    host: extensions,
    highlightedLines: useMemo(() => (start === undefined ? nothing : highlightedLines(start, end ?? start)), [start, end]),
    blockWidgets: useMemo(() => blockWidgets(widgets, places), [widgets, places]),
    search: enableSearch ? searching : nothing,
  }
  const appliedParts = useRef(parts)

  useLayoutEffect(() => {
    latest.current = props
  })

  useLayoutEffect(() => {
    const commands: OwnerCommands = {
      save: async () => (await latest.current.onSave?.()) ?? false,
      close: (options) => latest.current.onClose?.(options),
    }
    const view = createView(latest.current.value, appliedParts.current, { onUpdate, commands })
    const notePlace = () => (scrollPlace.current = view.scrollSnapshot())
    viewRef.current = view
    outsideText.current = new OutsideText(view)
    outerRef.current?.append(view.dom)
    view.scrollDOM.addEventListener('scroll', notePlace, { passive: true })
    publishTextEdges(view)
    colorWhatIsInSight(view)
    latest.current.onViewReady?.(view)
    return () => {
      view.scrollDOM.removeEventListener('scroll', notePlace)
      latest.current.onViewDestroy?.()
      view.destroy()
      viewRef.current = null
    }

    function onUpdate(update: ViewUpdate): void {
      const { docChanged, changes, geometryChanged, viewportChanged, transactions, startState, state } = update
      if (docChanged) scrollPlace.current = scrollPlace.current?.map(changes)
      if (docChanged || geometryChanged || viewportChanged || transactions.some(({ reconfigured }) => reconfigured)) publishTextEdges(view)
      const isSearching = searchPanelOpen(state)
      if (isSearching !== searchPanelOpen(startState)) latest.current.onSearchOpenChange?.(isSearching)
      if (!docChanged) return
      latest.current.onChange(outsideText.current?.noteChange(update, latest.current.value) ?? textOf(state))
    }
  }, [])

  // Before the parts: the lines of widgets are counted in this text.
  useLayoutEffect(() => outsideText.current?.take(value), [value])

  useLayoutEffect(() => {
    const view = viewRef.current
    if (!view) return
    const isColoredAnew = appliedParts.current.host !== parts.host
    replaceParts(view, appliedParts.current, parts)
    appliedParts.current = parts
    if (isColoredAnew) colorWhatIsInSight(view)
  })

  useLayoutEffect(() => {
    const [view, outer] = [viewRef.current, outerRef.current]
    if (!view || !outer || detached !== outer.contains(view.dom)) return
    if (detached) return view.dom.remove()
    outer.append(view.dom)
    if (scrollPlace.current) view.dispatch({ effects: scrollPlace.current })
    else view.requestMeasure()
  }, [detached])

  useEffect(() => {
    const view = viewRef.current
    if (!view || !enableSearch || searchOpen === undefined || searchOpen === searchPanelOpen(view.state)) return
    if (searchOpen) openSearchPanel(view)
    else closeSearchPanel(view)
  }, [enableSearch, searchOpen])

  const style = useMemo(() => {
    return { '--text-code': `${fontSize / 16}rem`, ...markdownSyntaxVariables(currentTheme) } as CSSProperties
  }, [fontSize, currentTheme])
  return (
    <>
      <div
        ref={outerRef}
        dir="ltr"
        className={mergeClassNames(
          'mv-surface-code mv-code-editor h-full min-h-0 bg-code-background text-code-foreground',
          props.className,
        )}
        style={style}
        // The editor reads the input method's last letters after this event.
        onCompositionEnd={() => setTimeout(() => outsideText.current?.showWithheld())}
      />
      <span id={tabHintId} hidden>
        {t('codeEditor.tabHint')}
      </span>
      {widgets.map(({ id, content }) => createPortal(content, placeOfWidget(places, id), id))}
    </>
  )
}

function editing(isEditable: boolean, tabHintId: string, label?: string): Extension {
  // A text that can only be read still takes the focus, for the keys that scroll and search.
  const attributes = { tabindex: '0', ...(label && { 'aria-label': label }), ...(isEditable && { 'aria-describedby': tabHintId }) }
  return [EditorState.readOnly.of(!isEditable), EditorView.editable.of(isEditable), EditorView.contentAttributes.of(attributes)]
}
