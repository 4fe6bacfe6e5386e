import type { ThemedDiffResult } from '@pierre/diffs'

type Lines = ThemedDiffResult['code']['additionLines']
type Row = Lines[number]

/** The most sides of files that keep their rows: those around the screen. */
const mostSides = 24
const mostRows = 800

const kept = new WeakMap<ThemedDiffResult, ThemedDiffResult>()
/** What was used last stands last. */
const rowsBySide = new Map<Lines, Map<string, Row>>()

/**
 * Coloured lines come packed from the workers, and are unpacked anew whenever somebody looks at them. A line is only left alone on
 * screen while it is the same object as before: without this all lines of a file would be drawn again when one comes into view.
 */
export function keepRows(result: ThemedDiffResult): ThemedDiffResult {
  let own = kept.get(result)
  if (!own) {
    own = { ...result, code: { deletionLines: keepSide(result.code.deletionLines), additionLines: keepSide(result.code.additionLines) } }
    kept.set(result, own)
    kept.set(own, own)
  }
  return own
}

function keepSide(lines: Lines): Lines {
  return new Proxy(lines, {
    get(target, key) {
      if (typeof key === 'symbol' || !/^\d/.test(key)) return Reflect.get(target, key)
      const rows = rowsBySide.get(target) ?? new Map<string, Row>()
      const row = rows.get(key) ?? lighten(Reflect.get(target, key) as Row)
      touch(rows, key, row, mostRows)
      touch(rowsBySide, target, rows, mostSides)
      return row
    },
  })
}

const light = new Map<string, string>()

/** Each word brings variables for a light and a dark theme. Ours have the same colours for both: themselves variables of the page. */
function lighten(row: Row): Row {
  if (row?.type !== 'element') return row
  for (const word of row.children) {
    const style = word.type === 'element' ? word.properties.style : undefined
    if (word.type !== 'element' || typeof style !== 'string') continue
    if (!light.has(style))
      light.set(
        style,
        style
          .replaceAll(/--diffs-token-dark[^;]*;?/g, '')
          .replaceAll('--diffs-token-light:', 'color:')
          .replaceAll('--diffs-token-light-', ''),
      )
    word.properties.style = light.get(style)
  }
  return row
}

function touch<Key, Value>(map: Map<Key, Value>, key: Key, value: Value, most: number): void {
  map.delete(key)
  map.set(key, value)
  if (map.size > most) map.delete(map.keys().next().value!)
}
