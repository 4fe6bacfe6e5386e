import type { HistoryCommit } from '../../contract/git-history'

// The lines of the commit graph. A lane waits for the parent of what was drawn in it last.

export type LaneConnector = {
  /** "merge-in" comes from above into the commit, "branch-out" leaves it downwards. "top-stub" and "bottom-stub" are half a line. */
  type: 'commit-lane' | 'top-stub' | 'bottom-stub' | 'merge-in' | 'branch-out' | 'passing'
  fromLane: number
  toLane: number
}

export type LanedCommit = { commit: HistoryCommit; lane: number; connectors: LaneConnector[] }

/** For each lane the hash of the commit that it waits for; null while it is free. */
export type LaneSlots = readonly (string | null)[]

/** `waiting`: the lanes below the commits that were laid out before. Answers those below these ones, for the next page. */
export function assignCommitLanes(commits: readonly HistoryCommit[], waiting: LaneSlots = []): { rows: LanedCommit[]; slots: LaneSlots } {
  const slots = [...waiting]
  const takeFreeSlot = () => {
    const free = slots.indexOf(null)
    return free < 0 ? slots.length : free
  }
  const rows = commits.map((commit): LanedCommit => {
    const { hash, parents } = commit
    const own = slots.flatMap((slot, index) => (slot === hash ? index : []))
    const merging = own.slice(1)
    const lane = own[0] ?? takeFreeSlot()
    slots[lane] = parents[0] ?? null

    const connectors: LaneConnector[] = []
    const connect = (type: LaneConnector['type'], fromLane: number, toLane: number) => connectors.push({ type, fromLane, toLane })
    if (own.length > 0) connect(parents.length > 0 ? 'commit-lane' : 'top-stub', lane, lane)
    else if (parents.length > 0) connect('bottom-stub', lane, lane)

    const opened = new Set<number>()
    const targets = parents.slice(1).map((parent) => {
      const known = slots.indexOf(parent)
      if (known >= 0) return known
      const target = takeFreeSlot()
      slots[target] = parent
      opened.add(target)
      return target
    })
    for (const from of merging) {
      connect('merge-in', from, lane)
      slots[from] = null
    }
    for (const target of targets) connect('branch-out', lane, target)
    slots.forEach((slot, index) => {
      if (slot !== null && index !== lane && !opened.has(index)) connect('passing', index, index)
    })
    return { commit, lane, connectors }
  })
  return { rows, slots }
}
