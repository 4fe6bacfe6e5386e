/*
 * Parses a JSON text and shows it as a tree below two buttons that open or close all of it, or
 * shows the parser's message in its place. JSONC is first rewritten as plain JSON, so that one
 * parser serves both formats. Which nodes are open is the tree's own state, and the buttons reach
 * it only through the ref.
 */
import { createScanner } from 'jsonc-parser'
import { useMemo, useRef } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { parseWholeJson } from '../../lib/whole-json'
import { Button } from '../button'
import { mergeClassNames } from '../class-names'
import { Icon } from '../icons/icon'
import { JsonTree, type JsonTreeHandle } from './json-tree'

type JsonTreeViewProps = {
  jsonString: string
  /** "jsonc" may have comments and trailing commas. */
  format?: 'json' | 'jsonc'
  className?: string
  maxHeight?: string
  initiallyExpandedDepth?: number
}

/** The text of a JSON document as a tree, or why it is none. */
export function JsonTreeView(props: JsonTreeViewProps) {
  const { jsonString, format = 'json', className, maxHeight = '100%', initiallyExpandedDepth = 2 } = props
  const { t } = useI18n()
  const tree = useRef<JsonTreeHandle>(null)
  const parsed = useMemo((): { data: unknown } | { error: string } => {
    const text = jsonString.trim()
    // Blank text gets a translated message of its own and never reaches the parser.
    if (!text) return { error: t('jsonTreeView.error.emptyJson') }
    try {
      return { data: parseWholeJson(format === 'jsonc' ? toStandardJson(text) : text) }
    } catch (error) {
      return { error: (error as SyntaxError).message }
    }
  }, [jsonString, format, t])

  if ('error' in parsed) {
    return (
      <div className={mergeClassNames('mv-surface-code bg-code-background p-3', className)}>
        <p className="font-medium text-error">{t('jsonTreeView.error.invalidJsonTitle')}</p>
        <p dir="auto" className="mt-1 font-mono text-meta text-muted-foreground">
          {parsed.error}
        </p>
      </div>
    )
  }
  if (parsed.data === null) return null
  return (
    <div className={mergeClassNames('flex min-h-0 flex-col', className)}>
      <div className="flex gap-1 border-b p-1">
        <Button variant="ghost" size="xs" onClick={() => tree.current?.expandAll()}>
          <Icon name="arrow-down-s" className="size-3.5" />
          {t('jsonTreeView.actions.expandAll')}
        </Button>
        <Button variant="ghost" size="xs" onClick={() => tree.current?.collapseAll()}>
          <Icon name="arrow-up-s" className="size-3.5" />
          {t('jsonTreeView.actions.collapseAll')}
        </Button>
      </div>
      <JsonTree
        ref={tree}
        data={parsed.data}
        className="mv-surface-code bg-code-background py-1.5"
        {...{ maxHeight, initiallyExpandedDepth }}
      />
    </div>
  )
}

/** Without comments and trailing commas. Whatever else is wrong stays, for the parser to name. */
function toStandardJson(text: string): string {
  // `true` makes the scanner pass over whitespace, line breaks and comments, so only real tokens
  // arrive below.
  const scanner = createScanner(text, true)
  const tokens: string[] = []
  for (scanner.scan(); scanner.getTokenOffset() < text.length; scanner.scan()) {
    // Cut from the source, so strings keep their quotes and escapes, and numbers their digits.
    const token = text.slice(scanner.getTokenOffset(), scanner.getPosition())
    // `[1, 2,]` loses its last comma here. Only one is taken: `[1,,]` becomes `[ 1 , ]`, which the
    // parser still rejects. A string holding a comma has its quotes and is not mistaken for one.
    if ((token === '}' || token === ']') && tokens.at(-1) === ',') tokens.pop()
    tokens.push(token)
  }
  // The spaces keep neighbours apart: joined without them, the faulty `[1 2]` would pass as
  // `[12]`.
  return tokens.join(' ')
}
