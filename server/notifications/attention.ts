/** A window says every 30 s that it is before its user. One that says nothing more has been closed. */
const activeFor = 75_000
/** Whoever turned away so soon after a notice has hardly read it. */
const timeToRead = 3_000

type Report = { isActive: boolean; /** By the clock of the device. */ at: number; heardAt: number }
type Held = { since: number; tell: () => void; timer: NodeJS.Timeout }

/**
 * On which devices the user has a window before them. The last word of a window that closes may get lost, so what is held
 * back is only forgotten once the user has really been there.
 */
export function createAttention() {
  const reports = new Map<string, Report>()
  const held = new Map<string, Held[]>()

  return {
    note(installId: string, isActive: boolean, at: number): void {
      const last = reports.get(installId)
      // Two reports that follow each other closely can arrive in the wrong order.
      if (last && last.at > at) return
      reports.set(installId, { isActive, at, heardAt: Date.now() })
      const waiting = held.get(installId) ?? []
      held.delete(installId)
      for (const { since, tell, timer } of waiting) {
        clearTimeout(timer)
        if (!isActive && Date.now() - since < timeToRead) tell()
      }
    },

    /** Tells at once when no window is before the user, later when that turns out, and never when they saw it there. */
    tellWhenAway(installId: string, tell: () => void): void {
      const last = reports.get(installId)
      const remaining = last?.isActive ? last.heardAt + activeFor - Date.now() : 0
      if (remaining <= 0) return tell()
      const notice: Held = {
        since: Date.now(),
        tell,
        timer: setTimeout(() => {
          held.set(
            installId,
            (held.get(installId) ?? []).filter((other) => other !== notice),
          )
          tell()
        }, remaining).unref(),
      }
      held.set(installId, [...(held.get(installId) ?? []), notice])
    },

    forget(installId: string): void {
      for (const { timer } of held.get(installId) ?? []) clearTimeout(timer)
      held.delete(installId)
      reports.delete(installId)
    },
  }
}
