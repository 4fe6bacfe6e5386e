// Diagrams are written in more ways than the drawing library reads, and what it doesn't understand it leaves out without a word.
// So its input is put into its own way of writing, and its drawing is checked against what was asked for.

/** The same diagram as the drawing library expects it. `restoreBrackets` belongs on whatever it answers. */
export function tidyDiagramSource(source: string): string {
  const lines = source
    .replace(/^\s*---\r?\n[\s\S]*?\n---\r?\n/, '')
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line && !line.startsWith('%%'))
  const [, kind, direction = 'TD', rest = ''] = /^(graph|flowchart)\b\s*(TD|TB|LR|RL|BT)?\s*;?(.*)$/i.exec(lines[0] ?? '') ?? []
  if (!kind) return lines.join('\n')
  return [`${kind} ${direction}`, ...[rest, ...lines.slice(1)].flatMap(tidyStatements)].join('\n')
}

/** A text in quotes, one on a line, one in a shape; then whatever lies between them. */
const pieces = /"[^"]*"|\|[^"|]*\||[[({][^"\])}]*[\])}]|[^"|[({]+|./g
const arrows = /<?(?:--+|==+|-\.+-)>?/g

function tidyStatements(line: string): string[] {
  const tidied = line.replace(pieces, (piece) => {
    if (piece.startsWith('"')) return hideBrackets(piece.replace(/^"`|`"$/g, '"'))
    return /^[[({|]/.test(piece) ? piece : piece.replaceAll(';', '\n').replace(arrows, (arrow) => ` ${shortenArrow(arrow)} `)
  })
  const statements = tidied.replace(/([->=]) +\|/g, '$1|').split('\n')
  return statements.filter((statement) => statement.trim() && !/^\s*click\s/.test(statement))
}

/** The longer ones only ask for more distance. */
function shortenArrow(arrow: string): string {
  return arrow
    .replace(/-{3,}>/, '-->')
    .replace(/-{4,}/, '---')
    .replace(/={3,}>/, '==>')
    .replace(/={4,}/, '===')
    .replace(/\.+/, '.')
}

/** A bracket in quotes would end the label. These characters have no meaning to anybody. */
const hidden = 0xe000

function hideBrackets(label: string): string {
  return label.replace(/[[\](){}|]/g, (bracket) => String.fromCharCode(hidden + bracket.charCodeAt(0)))
}

export function restoreBrackets(drawing: string): string {
  return drawing.replace(/[\uE000-\uE07F]/g, (character) => String.fromCharCode(character.charCodeAt(0) - hidden))
}

// ---- is everything there?

const silentLines = /^(?:classDef|class\s+[\w,]+\s+\w+$|cssClass|style|linkStyle|direction|autonumber|acc(?:Title|Descr))/
const silentWords = new Set([
  'subgraph',
  'end',
  'state',
  'as',
  'note',
  'over',
  'left',
  'right',
  'of',
  'for',
  'loop',
  'alt',
  'else',
  'opt',
  'par',
  'and',
  'critical',
  'option',
  'break',
  'rect',
  'box',
  'activate',
  'deactivate',
  'participant',
  'actor',
  'class',
  'o',
])

/** Whether every word of the source is in the drawing, as a label or as a name. Charts draw their numbers as lengths. */
export function isDrawnWhole(source: string, drawing: Element): boolean {
  if (source.startsWith('xychart')) return true
  const drawn = new Set<string>()
  for (const element of drawing.querySelectorAll('*')) {
    const names = Array.from(element.attributes, ({ name, value }) => (name.startsWith('data-') ? value : ''))
    const label = element.localName === 'text' ? element.textContent : ''
    for (const word of wordsOf([label, ...names].join(' '))) drawn.add(word)
  }
  const lines = source
    .split('\n')
    .slice(1)
    .filter((line) => !silentLines.test(line.trim()))
  // Tags, named characters, styles, and what an entity's attribute is for are not drawn as they are written.
  const comments = source.startsWith('erDiagram') ? /"[^"]*"$/gm : /(?!)/g
  const labels = lines
    .join('\n')
    .replace(comments, '')
    .replace(/<[^>\n]*>|&#?\w+;|\\n|:::[\w-]+/g, ' ')
  return wordsOf(labels).every((word) => drawn.has(word) || silentWords.has(word.toLowerCase()))
}

function wordsOf(text: string): string[] {
  return text.match(/[\p{L}\p{N}_]+/gu) ?? []
}
