/*
 * Keeps the query of the "#" word at the caret and draws the snippet list while there is one. The
 * owner of the field calls `sync` after changes and offers its keys to `handleKeyDown`; a choice
 * is written through `replaceRange` and closes the list.
 */
import { type CSSProperties, type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { snippetPickerPosition } from './snippet-picker-position'
import { SnippetAutocomplete } from './suggestions/snippet-autocomplete'
import { passKeyToList, type SuggestionListHandle } from './suggestions/suggestion-keys'
import { findTrigger } from './suggestions/triggers'

/** Offers snippets after "#" in any text field. `picker` goes into the element around the field, beside which it opens. */
export function useSnippetTrigger(text: string, getCaret: () => number, replaceRange: (from: number, to: number, text: string) => void) {
  // Null is closed. An empty string is open: only the "#" has been typed.
  const [query, setQuery] = useState<string | null>(null)
  const listRef = useRef<SuggestionListHandle>(null)
  const close = () => setQuery(null)

  const insert = (name: string) => {
    const caret = getCaret()
    // In "see #fi" with the caret at 7 the mark is at 4, so 4 to 7 becomes the chosen name.
    // Without a mark the name goes in at the caret.
    const mark = text.slice(0, caret).lastIndexOf('#')
    replaceRange(mark < 0 ? caret : mark, caret, `#${name} `)
    close()
  }

  return {
    /** After every change of the text or the caret. */
    sync(value: string, caret: number) {
      // Commands, skills and mentions are found as well, and close this list.
      const trigger = findTrigger(value, caret)
      setQuery(trigger?.kind === 'snippet' ? trigger.query : null)
    },
    close,
    handleKeyDown: (event: KeyboardEvent) => passKeyToList(event, listRef.current),
    picker: query !== null && (
      <BesideField>
        {(style) => (
          <SnippetAutocomplete
            ref={listRef}
            searchQuery={query}
            style={style}
            onSnippetSelect={(_, name) => insert(name)}
            onClose={close}
          />
        )}
      </BesideField>
    ),
  }
}

/** Draws at the end of the page, where nothing clips it. */
function BesideField({ children }: { children: (style: CSSProperties) => ReactNode }) {
  // The hidden span stays in the field only to find its parent, which is measured.
  const anchorRef = useRef<HTMLSpanElement>(null)
  const [style, setStyle] = useState<CSSProperties | null>(null)
  useLayoutEffect(() => {
    const field = anchorRef.current?.parentElement
    if (!field) return
    const place = () => setStyle(snippetPickerPosition(field.getBoundingClientRect()))
    const listening = new AbortController()
    place()
    window.addEventListener('resize', place, { signal: listening.signal })
    // Scroll events of inner elements don't bubble, so they are caught on the way down.
    window.addEventListener('scroll', place, { signal: listening.signal, capture: true })
    return () => listening.abort()
  }, [])
  return (
    <span ref={anchorRef} hidden>
      {style && createPortal(children({ ...style, zIndex: 70 }), document.body)}
    </span>
  )
}
