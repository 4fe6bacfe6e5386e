import { ensureSyntaxTree, language, type syntaxTree } from '@codemirror/language'
import type { EditorState } from '@codemirror/state'

type SyntaxNode = ReturnType<typeof syntaxTree>['topNode']

export type SymbolKind = 'heading' | 'function' | 'type' | 'value'

export type DocumentSymbol = {
  name: string
  kind: SymbolKind
  /** Counted from 1. */
  line: number
  /** Where the name begins. */
  from: number
  depth: number
}

// The languages call the same things by different names.
const headingNode = /^(?:ATX|Setext)Heading([1-6])$/
const functionNode = /^(?:Function|Method|Constructor|Macro)(?:Declaration|Definition|Decl|Item)$/
const typeNode =
  /^(?:Class|Interface|TypeAlias|Type|Enum|Namespace|Module|Mod|Struct|Union|Trait|Impl)(?:Declaration|Definition|Item|Specifier|Spec)$/
const nameNode =
  /^(?:(?:Variable|Type|Property|PrivateProperty)?Definition|(?:Variable|Def|Field)?Name|(?:Bound|Type|Field|Scoped)?Identifier)$/

/** What a text consists of, in its order. None when its language is not known. Null: it takes longer, and the next call goes on from there. */
export function collectDocumentSymbols(state: EditorState, timeBudgetMs: number): DocumentSymbol[] | null {
  if (!state.facet(language)) return []
  const tree = ensureSyntaxTree(state, state.doc.length, timeBudgetMs)
  if (!tree) return null
  const symbols: DocumentSymbol[] = []
  /** Where the symbols around the current one end. */
  let ends: number[] = []
  tree.iterate({
    enter(node) {
      const kind = kindOf(node.node)
      if (!kind) return
      const level = headingNode.exec(node.name)?.[1]
      const place = level ? node.node : findName(node.node)
      const text = place ? state.sliceDoc(place.from, place.to) : ''
      const name = level ? headingText(text) : text
      if (!place || !name) return
      ends = ends.filter((end) => end > node.from)
      const depth = level ? Number(level) - 1 : ends.length
      symbols.push({ name, kind, line: state.doc.lineAt(place.from).number, from: place.from, depth })
      if (!level) ends.push(node.to)
    },
  })
  return symbols
}

function kindOf({ name, parent }: SyntaxNode): SymbolKind | null {
  if (headingNode.test(name)) return 'heading'
  if (functionNode.test(name)) return 'function'
  if (typeNode.test(name)) return 'type'
  // Within a function they are its own business.
  const isOuter = ['Script', 'ExportDeclaration'].includes(parent?.name ?? '')
  return name === 'VariableDeclaration' && isOuter ? 'value' : null
}

function findName(node: SyntaxNode): SyntaxNode | null {
  // Before it may stand a type, which has a name as well.
  for (let child = node.firstChild; child; child = child.nextSibling) if (child.name.endsWith('Declarator')) return findName(child)
  for (let child = node.firstChild; child; child = child.nextSibling) if (nameNode.test(child.name)) return child
  return null
}

function headingText(text: string): string {
  return text.replace(/^#+\s*|\s*#*\s*$|\n[=-]+\s*$/g, '').trim()
}
