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

/** Where the line begins that opened the innermost bracket around a place. A bracket in a comment, string or prose is none. */
function indentAround(context: IndentContext, place: number): number | undefined {
  const { state } = context
  const tree = syntaxTree(state)
  const start = Math.max(0, place - longestSearch)
  const text = state.sliceDoc(start, place)
  let closed = 0
  let isFound = false
  for (let at = place - 1; at >= start; at--) {
    const char = text.charAt(at - start)
    // What opens here may have begun some lines before, with brackets of its own.
    if (char === '\n' && isFound && closed === 0) return context.lineIndent(at + 1)
    if (!/[()[\]{}]/.test(char)) continue
    const { name } = tree.resolveInner(at, 1)
    // JSX has no such character in its text: this one ends a comment there.
    if (name !== char && !(name === 'JSXText' && char === '}')) continue
    if (/[)\]}]/.test(char)) closed++
    else if (closed > 0) closed--
    else isFound = true
  }
  return isFound && start === 0 ? context.lineIndent(0) : undefined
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
const losesPlace = /^(?:javascript|typescript|go|php)$/

/** Most languages see to some closing brackets only. */
function indentInTree(context: IndentContext, place: number, usual: number | null): number | null {
  const after = context.textAfterPos(place)
  const [closing] = /^\s*(?:[)\]}]|\/?>)/.exec(after) ?? []
  if (closing) {
    const { name, parent } = syntaxTree(context.state).resolveInner(place + closing.length - 1, 1)
    if (parent && /End(?:Tag)?$/.test(name)) return context.lineIndent(parent.from)
    // In prose they stay where they are typed.
    return /[)\]}]/.test(name) && closing.endsWith(name) ? (indentAround(context, place) ?? usual) : null
  }
  if (usual === null || /^\s*(?:(?:case|default)\b|<\/)/.test(after)) return usual
  if (!losesPlace.test(context.state.facet(language)!.name)) return indentInPage(context, place) ?? usual
  return Math.max(usual, (indentAround(context, place) ?? -context.unit) + context.unit)
}

const brackets = { open: /[([{]\s*$/, close: /^\s*[)\]}]/, leave: /(?!)/ }
const shellBlocks = {
  open: /^[^#]*(?:[([{]|\b(?:then|do|else)|\bcase .* in)\s*$|^\s*[^\s()]+\)\s*$/,
  close: /^\s*(?:[)\]}]|(?:fi|done|esac|elif|else)\b)/,
  /** The end of a case stands as far in as what is done there. */
  leave: /^\s*;;\s*$/,
}

/** What has just looked like the end of a block, such as "find" after its second letter. */
const longerWord = /^\s*(?:fi|done|esac|elif|else)\w$/

const isShell = (state: EditorState) => state.facet(language)?.name === 'shell'

/** For languages of which the editor knows the colours only: a step from the line before. */
function indentByLines(context: IndentContext, place: number): number | null {
  const { open, close, leave } = isShell(context.state) ? shellBlocks : brackets
  const after = context.textAfterPos(place)
  let last = context.lineAt(place, -1)
  if (context.simulatedBreak !== place) {
    if (last.from === 0 || !(close.test(after) || longerWord.test(after))) return null
    do last = context.state.doc.lineAt(last.from - 1)
    while (last.from > 0 && !last.text.trim())
  }
  const steps = Number(open.test(last.text)) - Number(leave.test(last.text)) - Number(close.test(after))
  return Math.max(0, context.lineIndent(last.from, -1) + steps * context.unit)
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
  // In YAML the value of a key may begin in the next line.
  const isKey = own.name === 'yaml' && context.simulatedBreak === place && /^[^#]*:\s*$/.test(context.lineAt(place, -1).text)
  return usual !== null && isKey ? usual + context.unit : indentInTree(context, place, usual)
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
