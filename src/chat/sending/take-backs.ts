// What takes prompts back, or restores them, and what moves the session to another folder. Sending waits for it, and needs nothing else
// of it.

/** The last of them for each session, until it has ended. False: the user has called it off. */
const running = new Map<string, Promise<unknown>>()

/** Each begins where the one before has left the session: a second undo takes back another prompt. */
export function afterOthers<Result>(sessionId: string, action: () => Promise<Result>): Promise<Result> {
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

/** A message that overtook an undo would be taken back with the others. Rejects when that has failed or was called off. */
export async function whenNothingIsTakenBack(sessionId: string): Promise<void> {
  while (running.has(sessionId)) {
    if ((await running.get(sessionId)) === false) throw new Error('The prompts were not taken back')
  }
}

// The start does without the code of these two. They take their turn before it is there: what is sent next must not overtake them.

export function handleSlashUndo(sessionId: string): Promise<boolean> {
  return afterOthers(sessionId, async () => (await import('./undo-redo')).undo(sessionId))
}

export function handleSlashRedo(sessionId: string): Promise<boolean> {
  return afterOthers(sessionId, async () => (await import('./undo-redo')).redo(sessionId))
}
