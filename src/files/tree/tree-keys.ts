/*
 * Turns key presses on the tree into moves of the focus and calls of `actions`. A single character
 * goes to the search by name, and any other key to `handleKey`; both answer whether the key was
 * taken, and only then is the event kept from the browser and from handlers further up. Focus is
 * handed over as an index into `rows`, and targets may be rows that are no node, so steps go
 * through `nearestNode`.
 */
import { useRef, type KeyboardEvent } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { foldText } from '../../lib/fold-text'
import type { TreeActions } from './tree-actions'
import type { TreeNodeRow, TreeRow } from './tree-rows'

/**
 * `focusedIndex` is -1 while there are no rows; the handler then finds no row and leaves the key
 * alone.
 */
type TreeKeysOptions = {
  rows: readonly TreeRow[]
  focusedIndex: number
  focusRow(index: number): void
  actions: TreeActions
}

const pageRows = 10
/** Letters that follow each other sooner than this are one name. */
const typingPause = 700

/** The keys of a tree, as people know them from file managers. */
export function useTreeKeys({ rows, focusedIndex, focusRow, actions }: TreeKeysOptions): (event: KeyboardEvent) => void {
  // A ref, because the handler is made anew with each drawing while the typed letters must outlast
  // it.
  const typed = useRef({ text: '', at: 0 })
  const [inwards, outwards] = useI18n().direction === 'rtl' ? ['ArrowLeft', 'ArrowRight'] : ['ArrowRight', 'ArrowLeft']

  const jumpToName = (letter: string): boolean => {
    const now = performance.now()
    // A new name is sought from the next row on, a longer one from the focused row itself. With
    // row 4 focused, "s" searches from 5; if it lands on 7, an "r" within the pause seeks "sr"
    // from 7, so a row that still fits keeps the focus.
    const isNewName = typed.current.text === '' || now - typed.current.at > typingPause
    typed.current = { text: (isNewName ? '' : typed.current.text) + letter, at: now }
    const index = findByName(rows, typed.current.text, focusedIndex + Number(isNewName))
    if (index >= 0) focusRow(index)
    return true
  }

  return (event) => {
    const row = rows[focusedIndex]
    // Shift is let through, as capitals and Shift+F10 need it.
    if (event.target !== event.currentTarget || event.ctrlKey || event.metaKey || event.altKey || row?.kind !== 'node') return
    // Spreading counts code points, so a character of two UTF-16 units is still one letter. Space
    // is left out because it acts on the row.
    const isLetter = [...event.key].length === 1 && event.key !== ' '
    const isTaken = isLetter ? jumpToName(event.key) : handleKey(event, row)
    if (!isLetter) typed.current.text = ''
    if (!isTaken) return
    event.preventDefault()
    event.stopPropagation()
  }

  function handleKey({ key, shiftKey }: KeyboardEvent, { node, depth, isExpanded }: TreeNodeRow): boolean {
    const isFolder = node.type === 'directory'
    // Home and End overshoot on purpose: `nearestNode` clamps them, as it does a page down from
    // row 20 of 25, which asks for 30 and gets 24.
    const step = { ArrowDown: 1, ArrowUp: -1, PageDown: pageRows, PageUp: -pageRows, Home: -Infinity, End: Infinity }[key]
    if (step !== undefined) {
      focusRow(nearestNode(rows, focusedIndex + step, Math.sign(step)))
      return true
    }
    switch (key) {
      case inwards:
        // The first press opens the folder, the next one enters it. The depth check keeps an empty
        // open folder from passing the focus to its neighbour.
        if (isFolder && !isExpanded) actions.toggle(node.path)
        else if (isFolder && rows[focusedIndex + 1] && rows[focusedIndex + 1]!.depth > depth)
          focusRow(nearestNode(rows, focusedIndex + 1, 1))
        return true
      case outwards: {
        // The nearest row above with a smaller depth is the folder around this one.
        if (isFolder && isExpanded) actions.toggle(node.path)
        else if (depth > 0) focusRow(rows.findLastIndex((other, index) => index < focusedIndex && other.depth < depth))
        return true
      }
      case 'Enter':
        if (isFolder) actions.toggle(node.path)
        else actions.select(node, { pin: true })
        return true
      case ' ':
        if (isFolder) actions.toggle(node.path)
        else actions.select(node)
        return true
      case 'F2':
        if (actions.files?.rename) actions.openDialog('rename', node)
        return true
      case 'Delete':
        if (actions.files?.delete) actions.openDialog('delete', node)
        return true
      case 'ContextMenu':
      case 'F10':
        if (key === 'F10' && !shiftKey) return false
        actions.setMenu({ path: node.path, place: 'button' })
        return true
      default:
        return false
    }
  }
}

/** Rows that nothing can be done with are passed over. */
function nearestNode(rows: readonly TreeRow[], wanted: number, direction: number): number {
  // If the last row is no node, moving down finds none ahead and falls back to the closest one
  // before it.
  const index = Math.min(rows.length - 1, Math.max(0, wanted))
  if (rows[index]?.kind === 'node') return index
  const ahead = direction > 0 ? rows.findIndex((row, at) => at > index && row.kind === 'node') : -1
  return ahead >= 0 ? ahead : rows.findLastIndex((row, at) => at < index && row.kind === 'node')
}

/** From `start` on, and then from the top. */
export function findByName(rows: readonly TreeRow[], beginning: string, start: number): number {
  const wanted = foldText(beginning)
  const fits = (row: TreeRow) => row.kind === 'node' && foldText(row.node.name).startsWith(wanted)
  // A `start` past the last row finds nothing here, so the search wraps to the top. The answer is
  // -1 if no name fits.
  const below = rows.findIndex((row, index) => index >= start && fits(row))
  return below >= 0 ? below : rows.findIndex(fits)
}
