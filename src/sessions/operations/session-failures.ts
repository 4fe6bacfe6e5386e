/** The last failure of each session that could not be archived, restored or deleted, for whoever tells the user. */
const failures = new Map<string, Error>()
const kept = 200

export function reportSessionOperationFailure(sessionId: string, error: unknown): void {
  failures.delete(sessionId)
  failures.set(sessionId, error instanceof Error ? error : new Error(String(error)))
  if (failures.size > kept) failures.delete([...failures.keys()][0]!)
}

/** Of these sessions, the failure that came last. */
export function getSessionActionFailure(sessionIds: readonly string[]): Error | null {
  return [...failures].findLast(([id]) => sessionIds.includes(id))?.[1] ?? null
}
