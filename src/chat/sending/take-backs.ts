// What takes prompts back, or restores them. Sending waits for it, and needs nothing else of it.

/** The last of them for each session, until it has ended. */
const running = new Map<string, Promise<void>>()

/** Each begins where the one before has left the session: a second undo takes back another prompt. */
export function afterOthers(sessionId: string, action: () => Promise<void>): Promise<void> {
  const before = running.get(sessionId) ?? Promise.resolve()
  const result = before.catch(() => {}).then(action)
  running.set(sessionId, result)
  const forget = () => void (running.get(sessionId) === result && running.delete(sessionId))
  result.then(forget, forget)
  return result
}

export function isTakingBack(sessionId: string): boolean {
  return running.has(sessionId)
}

/** A message that overtook an undo would be taken back with the others. Rejects when that has failed. */
export async function whenNothingIsTakenBack(sessionId: string): Promise<void> {
  while (running.has(sessionId)) await running.get(sessionId)
}

// The start does without the code of these two. They take their turn before it is there: what is sent next must not overtake them.

export function handleSlashUndo(sessionId: string): Promise<void> {
  return afterOthers(sessionId, async () => (await import('./undo-redo')).undo(sessionId))
}

export function handleSlashRedo(sessionId: string): Promise<void> {
  return afterOthers(sessionId, async () => (await import('./undo-redo')).redo(sessionId))
}
