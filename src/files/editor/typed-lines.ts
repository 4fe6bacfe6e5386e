import { StateEffect, StateField, Transaction } from '@codemirror/state'

// Others may indent a line anew that the user has just typed. The history knows only what was typed: it would leave the new
// indentation behind without a line, and bring the line back without it.

/** Blanks that went with what was typed around them. `before`: so many characters of that stand before them. */
type LeftBlanks = { at: number; before: number; blanks: string }

const setLeft = StateEffect.define<readonly LeftBlanks[]>()

export const typedLines = StateField.define<readonly LeftBlanks[]>({
  create: () => [],
  update(left, { changes, docChanged, effects }) {
    const found = effects.findLast((effect) => effect.is(setLeft))?.value
    if (found) return found
    return docChanged && left.length > 0 ? left.map((one) => ({ ...one, at: changes.mapPos(one.at, -1) })) : left
  },
})

/** What an undo or redo has yet to do for whole lines, as the next transaction; null: nothing. */
export function completeHistoryStep(step: Transaction): Transaction | null {
  const rest = step.isUserEvent('undo') ? removeLeftBlanks(step) : step.isUserEvent('redo') ? bringBackBlanks(step) : null
  return rest && step.state.update({ ...rest, annotations: Transaction.addToHistory.of(false), filter: false })
}

function removeLeftBlanks({ startState: { doc }, changes, state }: Transaction) {
  const left: LeftBlanks[] = []
  const removed: { from: number; to: number }[] = []
  let last = { to: -1, length: 0 }
  // Between two cursors that typed in the same line stands what was there before them.
  const hasCursorAt = (place: number) => state.selection.ranges.some(({ head }) => head === place)
  changes.iterChangedRanges((from, to, newFrom, newTo) => {
    const isRemoval = to > from && newTo === newFrom
    const isAtLineStart = last.to >= 0 && doc.lineAt(last.to).from === last.to
    const blanks = isRemoval && isAtLineStart ? doc.sliceString(last.to, from) : ''
    if (/^[ \t]+$/.test(blanks) && !(hasCursorAt(newFrom) && hasCursorAt(newFrom - blanks.length))) {
      removed.push({ from: newFrom - blanks.length, to: newFrom })
      left.push({ at: newFrom - blanks.length, before: last.length, blanks })
    }
    last = isRemoval ? { to, length: to - from } : { to: -1, length: 0 }
  }, true)
  if (removed.length === 0) return null
  const gone = state.changes(removed)
  const kept = state.field(typedLines)
  return { changes: gone, effects: setLeft.of([...kept, ...left].map((one) => ({ ...one, at: gone.mapPos(one.at, -1) }))) }
}

function bringBackBlanks({ startState, changes, state }: Transaction) {
  const left = startState.field(typedLines)
  if (left.length === 0) return null
  const used = new Set<LeftBlanks>()
  const inserted: { from: number; insert: string }[] = []
  changes.iterChangedRanges((from, to, newFrom, newTo) => {
    const one = left.findLast(({ at, before }) => at === from && to === from && newFrom + before <= newTo)
    if (!one) return
    used.add(one)
    inserted.push({ from: newFrom + one.before, insert: one.blanks })
  })
  if (used.size === 0) return null
  const back = state.changes(inserted)
  const kept = left.filter((one) => !used.has(one))
  return { changes: back, effects: setLeft.of(kept.map((one) => ({ ...one, at: back.mapPos(changes.mapPos(one.at, -1), -1) }))) }
}
