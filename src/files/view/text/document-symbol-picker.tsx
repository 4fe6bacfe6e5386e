/*
 * Lists the symbols of the editor's document, narrows them by the typed query and moves the editor
 * to the chosen one. Collecting starts in an animation frame after mounting and is tried again in
 * later frames until it yields a list. Until then `symbols` is null, which keeps the message about
 * an empty result away. Choosing and Escape both close the picker and give the keys back to the
 * editor.
 */
import type { Extension } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'
import { useEffect, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { foldText } from '../../../lib/fold-text'
import { focusForKeys } from '../../../ui/finger-at-work'
import { Icon } from '../../../ui/icons/icon'
import type { IconName } from '../../../ui/icons/icon-sprite'
import { Command, CommandEmpty, CommandInput, CommandItem, CommandList } from '../../../ui/popups/command'
import { collectDocumentSymbols, type DocumentSymbol, type SymbolKind } from './document-symbols'
import { EditorOverlay } from './editor-overlay'
import { showPlace } from './show-place'

type DocumentSymbolPickerProps = {
  view: EditorView
  /** Nothing is known of the text before it has come. */
  language: Extension
  onClose: () => void
}

/** In milliseconds: somebody is typing meanwhile. */
const timeOfFrame = 40

/**
 * The `Record` makes the type check fail when a symbol kind has no icon.
 */
const icons: Record<SymbolKind, IconName> = { heading: 'text', function: 'code', type: 'braces', value: 'box-3' }

/** Jumps to a heading, a function or a type of the text. */
export function DocumentSymbolPicker({ view, language, onClose }: DocumentSymbolPickerProps) {
  const { t } = useI18n()
  /** Null until the field is there to type in: a long text takes its time. */
  const [symbols, setSymbols] = useState<readonly DocumentSymbol[] | null>(null)
  useEffect(() => {
    let frame = 0
    const collect = () => {
      // The state is read anew on each try, so edits made meanwhile are seen. An empty array is
      // truthy and ends the tries as well.
      const found = collectDocumentSymbols(view.state, timeOfFrame)
      if (found) setSymbols(found)
      else frame = requestAnimationFrame(collect)
    }
    frame = requestAnimationFrame(collect)
    // `frame` holds the latest request, so this also stops a retry when the picker closes or the
    // language changes.
    return () => cancelAnimationFrame(frame)
  }, [view, language])
  const [query, setQuery] = useState('')
  // Both sides are folded before comparing. An empty query is part of every name and so keeps the
  // whole list; any other also removes the indentation, as the parents may be filtered out.
  const wanted = foldText(query.trim())
  const found = symbols?.filter(({ name }) => foldText(name).includes(wanted)) ?? []
  const close = () => {
    onClose()
    focusForKeys(view)
  }
  return (
    <EditorOverlay onClose={onClose} onEscape={close} className="w-md">
      <Command loop shouldFilter={false} label={t('filesView.symbols.placeholder')} className="h-auto shadow-popup">
        <CommandInput autoFocus value={query} placeholder={t('filesView.symbols.placeholder')} onValueChange={setQuery} />
        <CommandList label={t('filesView.symbols.placeholder')} className="max-h-[min(20rem,100dvh-16rem)] p-1">
          {symbols && (
            <CommandEmpty>{t(symbols.length === 0 ? 'filesView.symbols.noneInFile' : 'filesView.symbols.noMatches')}</CommandEmpty>
          )}
          {found.map(({ name, kind, line, from, depth }) => (
            <CommandItem
              key={from}
              value={String(from)}
              onSelect={() => {
                // The place is shown first, as `close` ends the picker and hands over the focus.
                showPlace(view, from)
                close()
              }}
            >
              <Icon name={icons[kind]} className="size-3.5 text-muted-foreground" />
              <span dir="auto" className="min-w-0 grow truncate" style={{ paddingInlineStart: wanted ? 0 : depth * 12 }}>
                {name}
              </span>
              <span className="text-meta text-muted-foreground tabular-nums">{line}</span>
            </CommandItem>
          ))}
        </CommandList>
      </Command>
    </EditorOverlay>
  )
}
