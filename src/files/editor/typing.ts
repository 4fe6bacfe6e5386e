import {
  getIndentation,
  type IndentContext,
  indentOnInput,
  indentService,
  language,
  StreamLanguage,
  syntaxTree,
} from '@codemirror/language'
import { EditorState, type Extension, Prec } from '@codemirror/state'
import type { SyntaxNode } from '@lezer/common'

/** How far back an open bracket is looked for, in characters. */
const longestSearch = 5_000

/** The innermost bracket around a place, and where the line begins that opened it. A bracket in a comment, string or prose is none. */
function findBracket(context: IndentContext, place: number): { at: number; indent: number } | undefined {
  const { state } = context
  const tree = syntaxTree(state)
  const start = Math.max(0, place - longestSearch)
  const text = state.sliceDoc(start, place)
  let closed = 0
  let found: number | undefined
  for (let at = place - 1; at >= start; at--) {
    const char = text.charAt(at - start)
    // What opens here may have begun some lines before, with brackets of its own.
    if (char === '\n' && found !== undefined && closed === 0) return { at: found, indent: context.lineIndent(at + 1) }
    if (!/[()[\]{}]/.test(char)) continue
    const { name } = tree.resolveInner(at, 1)
    // JSX has no such character in its text: this one ends a comment there.
    if (!name.endsWith(char) && name !== '⚠' && !(name === 'JSXText' && char === '}')) continue
    if (/[)\]}]/.test(char)) closed++
    else if (closed > 0) closed--
    else found ??= at
  }
  return found !== undefined && start === 0 ? { at: found, indent: context.lineIndent(0) } : undefined
}

/** The beginning of the last statement before a place, for one at the top of a script or style sheet within a page. */
function indentInPage(context: IndentContext, place: number): number | undefined {
  let code: SyntaxNode | null = syntaxTree(context.state).resolveInner(place, -1)
  while (code && !/^(?:Script|StyleSheet)$/.test(code.name)) code = code.parent
  const last = code?.parent && code.childBefore(place)
  const isFinished = last && last.to <= place && code!.enterUnfinishedNodesBefore(place).name === code!.name
  return isFinished ? context.lineIndent(last.from) : undefined
}

/** In code that isn't finished, such as JSX and the lists of PHP. */
const losesPlace = /^(?:javascript|typescript|go|php|python)$/

/** Most languages see to some closing brackets only. */
function indentInTree(context: IndentContext, place: number, usual: number | null): number | null {
  const after = context.textAfterPos(place)
  const [closing] = /^\s*(?:[)\]}]|\/?>)/.exec(after) ?? []
  if (closing) {
    const { name, parent } = syntaxTree(context.state).resolveInner(place + closing.length - 1, 1)
    if (parent && /End(?:Tag)?$/.test(name)) return context.lineIndent(parent.from)
    // In prose they stay where they are typed.
    return /[)\]}]/.test(name) && closing.endsWith(name) ? (findBracket(context, place)?.indent ?? usual) : null
  }
  if (usual === null || /^\s*<\//.test(after)) return usual
  const isLabel = /^\s*(?:case|default)\b/.test(after)
  const bracket = findBracket(context, place)
  const first = context.state.doc.lineAt(bracket?.at ?? place).to + 1
  if (first < place && /^\s*case\s/.test(context.textAfterPos(first))) {
    // Some have the labels of a switch as far out as itself. What is done there always stands further in.
    const indent = context.lineIndent(first)
    return isLabel ? indent : Math.max(usual, indent + context.unit)
  }
  if (isLabel) return usual
  if (!losesPlace.test(context.state.facet(language)!.name)) return indentInPage(context, place) ?? usual
  return bracket && usual <= bracket.indent ? bracket.indent + context.unit : usual
}

/** How a block begins at the end of a line, and ends at the start of another. */
const brackets = { open: /[([{]\s*$/, close: /^\s*[)\]}]/ }
const shellBlocks = {
  open: /(?:[([{]|(?:^|;)\s*(?:then|do|else)|\bcase .* in)\s*$/,
  close: /^\s*(?:[)\]}]|(?:fi|done|esac|elif|else)\b)/,
}
/** The end of a case stands as far in as what is done there. */
const shellCase = { open: /^\s*[^\s()]+\)\s*$/, end: /^\s*;;\s*$/ }

/** What has just looked like the end of a block, such as "find" after its second letter. */
const longerWord = /^\s*(?:fi|done|esac|elif|else)\w$/

const isShell = (state: EditorState) => state.facet(language)?.name === 'shell'

/** Where the line begins that opened the block around the line of a place. */
function findBlockIndent(context: IndentContext, place: number, { open, close }: typeof brackets): number | undefined {
  const { doc } = context.state
  let closed = 0
  for (let { from } = doc.lineAt(place); from > 0;) {
    const line = doc.lineAt(from - 1)
    from = line.from
    if (open.test(line.text) && closed-- === 0) return context.lineIndent(from)
    if (close.test(line.text)) closed++
  }
  return undefined
}

/** For languages of which the editor knows the colours only: a step from the line before. */
function indentByLines(context: IndentContext, place: number): number | null {
  const isNewLine = context.simulatedBreak === place
  const after = context.textAfterPos(place)
  let last = context.lineAt(place, -1)
  while (!isNewLine && last.from > 0 && (last.from === place || !last.text.trim())) last = context.state.doc.lineAt(last.from - 1)
  const inShell = isShell(context.state)
  const blocks = inShell ? shellBlocks : brackets
  const isIn = blocks.open.test(last.text) || (inShell && shellCase.open.test(last.text))
  const isOut = inShell && shellCase.end.test(last.text)
  const usual = Math.max(0, context.lineIndent(last.from, -1) + (Number(isIn) - Number(isOut)) * context.unit)

  const isLonger = !isNewLine && longerWord.test(after)
  const start = isLonger || blocks.close.test(after) ? findBlockIndent(context, place, blocks) : undefined
  if (isNewLine) return start ?? usual
  // A line stays where the user has put it.
  const here = context.lineIndent(place)
  if (isLonger) return here === start ? usual : null
  return here === usual && start !== undefined ? start : null
}

/** In YAML the value of a key begins further in, unless a list stands below that doesn't. */
function isDeeperValue({ simulatedBreak, state }: IndentContext, place: number, usual: number): boolean {
  if (simulatedBreak !== place || syntaxTree(state).resolveInner(place, -1).name !== ':') return false
  return /^\s*\n( *)-\s/.exec(state.sliceDoc(place, place + 200))?.[1]!.length !== usual
}

let isAskingLanguage = false

const indentation = indentService.of((context, place) => {
  if (isAskingLanguage) return undefined
  isAskingLanguage = true
  let usual: number | null
  try {
    // Some look for a brace right there, not behind blanks.
    const blanks = /^\s*(?=\{)/.exec(context.textAfterPos(place))?.[0].length ?? 0
    usual = getIndentation(context, place + blanks)
  } finally {
    isAskingLanguage = false
  }
  const own = context.state.facet(language)
  if (!own || own instanceof StreamLanguage) return usual ?? indentByLines(context, place)
  if (own.name === 'yaml' && usual !== null && isDeeperValue(context, place, usual)) return usual + context.unit
  return indentInTree(context, place, usual)
})

/** A comment is closed as it was opened, also where JSX goes over into code, and between the attributes of a tag. */
const jsxComments = EditorState.languageData.of((state, place, side) => {
  const node = syntaxTree(state).resolveInner(place, side)
  if (node.name === '{' && node.parent?.name === 'JSXEscape' && /^JSX(?:Element|Fragment)/.test(node.parent.parent?.name ?? '')) {
    return [{ commentTokens: { block: { open: '{/*', close: '*/}' } } }]
  }
  return /^JSX(?:OpenTag|SelfClosingTag)$/.test(node.name) ? [{ commentTokens: { line: '//', block: { open: '/*', close: '*/' } } }] : []
})

/** What the editor does by itself while code is typed. */
export const typing: Extension = [
  EditorState.languageData.of((state) => {
    const words = isShell(state) ? [{ indentOnInput: /^\s*(?:fi|done|esac|elif|else)\w?$/ }] : []
    return [{ indentOnInput: /^\s*(?:[)\]}]|\/?>|<\/(?:script|style)>)$/ }, ...words]
  }),
  Prec.high([indentation, jsxComments]),
  indentOnInput(),
]
