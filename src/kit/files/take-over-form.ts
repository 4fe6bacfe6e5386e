import { findChanges, splitLines } from '../../lib/text-changes'
import { changeText, findChangedLines, type Part } from './changed-lines'

type Line = { indent: string; words: string; end: string }
/** `theirs`: the line as others have written it, with other white space at most. Missing where they have changed more. */
type PairedLine = { old: Line; theirs?: Line }

/** The lines from `start` to before `end`, which I have changed. Those from `above` to before `below` show how mine are indented. */
type MyChange = { start: number; end: number; above: number; below: number; my: Line[] }

/** What others have made of such a beginning or end of a line. Null: not always the same. */
type Forms = ReadonlyMap<string, string | null>

type Formed = {
  base: string
  mine: string
  /** Where in `base` nobody can tell how mine are indented beside lines that others have indented. */
  unsure: Part[]
}

/**
 * A tool that formats a file changes every line of it and hardly a word. Gives what both began with, and mine, the form that theirs
 * has: then only words are left to be merged. What I have written is indented like the lines around it. Where these don't tell how,
 * they keep their old form, too, so that the user sees all of them and decides.
 */
export function takeOverForm(base: string, mine: string, theirs: string): Formed {
  const lines = pairLines(base, theirs)
  const indents = learnForms(lines, 'indent')
  const ends = learnForms(lines, 'end')
  const formed: Formed = { base: '', mine: '', unsure: [] }
  let done = 0
  const copyTo = (end: number, isFormed: boolean) => {
    const text = lines
      .slice(done, end)
      .map(({ old, theirs: their = old }) => writeLine(isFormed ? their : old))
      .join('')
    formed.base += text
    formed.mine += text
    done = end
  }
  for (const changes of groupNeighbours(findMyChanges(base, mine, lines))) {
    const written = changes.map((change) => indentMine(change, lines, isRegular(indents) ? indents : new Map()))
    const isFormed = !written.includes(null)
    copyTo(changes[0]!.above, true)
    const from = formed.base.length
    for (const [index, { start, end, my }] of changes.entries()) {
      copyTo(start, isFormed)
      const changed = lines.slice(start, end).map(({ old, theirs: their }) => (isFormed ? { ...old, ...their, words: old.words } : old))
      const mineThere = isFormed ? written[index]!.map((line) => ({ ...line, end: ends.get(line.end) ?? line.end })) : my
      formed.base += changed.map(writeLine).join('')
      formed.mine += mineThere.map(writeLine).join('')
      done = end
    }
    copyTo(changes.at(-1)!.below, isFormed)
    const around = lines.slice(changes[0]!.above, changes.at(-1)!.below)
    const isIndented = around.some(({ old, theirs: their }) => their && old.words && their.indent !== old.indent)
    if (!isFormed && (isIndented || changes.some((change) => isIndentedAnew(change, lines))))
      formed.unsure.push({ from, to: formed.base.length })
  }
  copyTo(lines.length, true)
  return formed
}

function readLine(text: string): Line {
  const lineBreak = text.endsWith('\r\n') ? 2 : Number(text.endsWith('\n'))
  const to = text.length - lineBreak
  let from = 0
  while (from < to && (text[from] === ' ' || text[from] === '\t')) from += 1
  return { indent: text.slice(0, from), words: text.slice(from, to), end: text.slice(to) }
}

function writeLine({ indent, words, end }: Line): string {
  return indent + words + end
}

function pairLines(text: string, theirs: string): PairedLine[] {
  const [lines, theirLines] = [splitLines(text), splitLines(theirs)]
  const bare = (line: string) => line.replaceAll(/\s+/g, '')
  const [words, theirWords] = [lines.map(bare), theirLines.map(bare)]
  const allWords = words.join('\n')
  const changes = findChanges(allWords, theirWords.join('\n'))
  const countBreaks = (part: string) => part.split('\n').length - 1
  let [offset, shift, next] = [0, 0, 0]
  return lines.map((line, index) => {
    const start = offset
    offset += words[index]!.length + 1
    for (; changes[next] && changes[next]!.to <= start; next++) {
      const { from, to, insert } = changes[next]!
      shift += countBreaks(insert) - countBreaks(allWords.slice(from, to))
    }
    const isChanged = changes[next] !== undefined && changes[next]!.from < offset
    const isPaired = !isChanged && theirWords[index + shift] === words[index]
    return { old: readLine(line), theirs: isPaired ? readLine(theirLines[index + shift]!) : undefined }
  })
}

function learnForms(lines: readonly PairedLine[], part: 'indent' | 'end'): Forms {
  const forms = new Map<string, string | null>()
  for (const { old, theirs } of lines) {
    if (!theirs || !old.words) continue
    const isOther = forms.has(old[part]) && forms.get(old[part]) !== theirs[part]
    forms.set(old[part], isOther ? null : theirs[part])
  }
  return forms
}

/** Where only a part was indented anew, the other lines say nothing about it. */
function isRegular(indents: Forms): boolean {
  const changes = [...indents].filter(([indent]) => indent).map(([indent, theirs]) => theirs !== null && theirs !== indent)
  return ![...indents.values()].includes(null) && new Set(changes).size < 2
}

function findMyChanges(base: string, mine: string, lines: readonly PairedLine[]): MyChange[] {
  let [index, offset] = [0, 0]
  const indexAt = (place: number) => {
    for (; offset < place; index++) offset += writeLine(lines[index]!.old).length
    return index
  }
  return findChangedLines(base, findChanges(base, mine), []).map(({ from, to, own }) => {
    const [start, end] = [indexAt(from), indexAt(to)]
    let [above, below] = [start - 1, end]
    while (above > 0 && !lines[above]!.old.words) above -= 1
    while (below < lines.length && !lines[below]!.old.words) below += 1
    const my = splitLines(changeText(base, from, to, own)).map(readLine)
    return { start, end, above: Math.max(above, 0), below: Math.min(below + 1, lines.length), my }
  })
}

/** What shares a line around it keeps the old form together, or takes the new one. */
function groupNeighbours(changes: readonly MyChange[]): MyChange[][] {
  const groups: MyChange[][] = []
  for (const change of changes) {
    const last = groups.at(-1)
    if (last && change.above < last.at(-1)!.below) last.push(change)
    else groups.push([change])
  }
  return groups
}

/** Null: nobody can tell how. `indents`: for what the lines around don't show. */
function indentMine(change: MyChange, lines: readonly PairedLine[], indents: Forms): Line[] | null {
  const { above, below, my } = change
  if (isIndentedAnew(change, lines)) return null
  const around = learnForms(lines.slice(above, below), 'indent')
  const indented: Line[] = []
  for (const line of my) {
    const known = around.has(line.indent) ? around : indents
    const indent = line.words ? known.get(line.indent) : line.indent
    if (typeof indent !== 'string') return null
    indented.push({ ...line, indent })
  }
  return indented
}

/** I may have indented these lines myself. Then nobody knows which form the others have. */
function isIndentedAnew({ start, end, my }: MyChange, all: readonly PairedLine[]): boolean {
  const old = all.slice(start, end).map((line) => line.old)
  const [first, myFirst] = [old, my].map((some) => some.find((line) => line.words))
  if (first && myFirst && first.indent !== myFirst.indent) return true
  const words = new Set(old.map((line) => line.words))
  const lines = new Set(old.map((line) => line.indent + line.words))
  return my.some((line) => line.words && words.has(line.words) && !lines.has(line.indent + line.words))
}
