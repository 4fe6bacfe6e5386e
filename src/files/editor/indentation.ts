import { indentUnit } from '@codemirror/language'
import { Facet, type Text } from '@codemirror/state'
import { invertWordLists } from '../../lib/word-lists'

const mostLines = 1_000
const longestLine = 1_000

const usualSteps = invertWordLists({
  '\t': 'makefile go',
  '    ': 'python php java kotlin groovy csharp fsharp vbnet rust swift c cpp objectivec zig perl powershell',
})

/** One step of indentation for a text that has none yet. Takes the name of its language. */
export const usualStep = Facet.define<string | null, string>({ combine: ([language]) => usualSteps.get(language ?? '') ?? '  ' })

/** Follows the text, so that a new file goes on as it was begun. */
export const indentation = indentUnit.compute(['doc', usualStep], (state) => findStep(state.doc, state.facet(usualStep)))

/** Comments and long strings are indented in ways of their own. */
const proseStart = /^\s*(?:\/\*|<!--)|"""|'''/
const proseEnds: Record<string, string> = { '/*': '*/', '<!--': '-->' }

/** The step by which lines most often begin further in than the one before. */
function findStep(text: Text, usual: string): string {
  // Where tabs are the rule, spaces may break the file.
  if (usual === '\t') return usual
  const counts = new Map([[usual, 0.5]])
  let last = ''
  let proseEnd = ''
  for (const whole of text.iterLines(1, Math.min(text.lines, mostLines) + 1)) {
    const line = whole.slice(0, longestLine)
    if (proseEnd) {
      if (line.includes(proseEnd)) proseEnd = ''
      continue
    }
    const [space = ''] = /^[\t ]*(?=\S)/.exec(line) ?? [last]
    const step = space.startsWith(last) ? space.slice(last.length) : ''
    if (/^(\t| {2,8})$/.test(step)) counts.set(step, (counts.get(step) ?? 0) + 1)
    last = space
    const start = proseStart.exec(line)
    if (!start) continue
    const end = proseEnds[start[0].trim()] ?? start[0]
    if (!line.includes(end, start.index + start[0].length)) proseEnd = end
  }
  return [...counts].reduce((most, next) => (next[1] > most[1] ? next : most))[0]
}
