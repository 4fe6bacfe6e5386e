import type { CellPoint } from './terminal-records'

/** In the order of reading. */
export function isBefore(one: CellPoint, other: CellPoint): boolean {
  return one.y < other.y || (one.y === other.y && one.x < other.x)
}
