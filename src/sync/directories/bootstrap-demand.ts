/** From the most to the least urgent. */
const priorities = ['selected', 'visible', 'expanded', 'background'] as const
export type BootstrapPriority = (typeof priorities)[number]

/** Somebody needs a folder's data. */
export type BootstrapDemand = {
  directory: string
  priority: BootstrapPriority
  /** Names the cause in load traces. */
  reason: string
  /** Read it again although it was read before. */
  force?: boolean
}

export function isMoreUrgent(one: BootstrapPriority, other: BootstrapPriority): boolean {
  return priorities.indexOf(one) < priorities.indexOf(other)
}

export function compareUrgency(one: BootstrapPriority, other: BootstrapPriority): number {
  return priorities.indexOf(one) - priorities.indexOf(other)
}

/** One demand for both: the newer one's reason, the more urgent priority, forced if either is. */
export function mergeDemands(older: BootstrapDemand | undefined, newer: BootstrapDemand): BootstrapDemand {
  if (!older) return newer
  const priority = isMoreUrgent(older.priority, newer.priority) ? older.priority : newer.priority
  return { ...newer, priority, force: Boolean(older.force || newer.force) }
}
