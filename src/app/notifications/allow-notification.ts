import type { NotificationRequest } from '../../runtime/apis'

// Every window of a browser hears of the same notice. The first one shows it.

const sameNoticeFor = 5000
const storagePrefix = 'mv.notified.'

const shownAt = new Map<string, number>()

function keyOf({ runtimeKey = '', kind = '', tag, sessionId }: NotificationRequest): string | null {
  return tag || sessionId ? [runtimeKey, kind, tag ?? sessionId].join(' ') : null
}

/** False when this window or another one has just shown the same. */
export function allowNotification(request: NotificationRequest): boolean {
  const key = keyOf(request)
  if (key === null) return true
  const now = Date.now()
  const isRecent = (time: number | undefined) => time !== undefined && Number.isFinite(time) && now - time < sameNoticeFor
  for (const [held, time] of shownAt) if (!isRecent(time)) shownAt.delete(held)
  if (shownAt.has(key)) return false
  try {
    // At once: the other windows are about to look.
    const storage = window.localStorage
    const shownElsewhere = Number(storage.getItem(storagePrefix + key) ?? NaN)
    if (isRecent(shownElsewhere)) {
      shownAt.set(key, shownElsewhere)
      return false
    }
    forgetStored(storage, isRecent)
    storage.setItem(storagePrefix + key, String(now))
  } catch {
    // Without storage each window speaks for itself.
  }
  shownAt.set(key, now)
  return true
}

function forgetStored(storage: Storage, isRecent: (time: number) => boolean): void {
  const names = Array.from({ length: storage.length }, (_, index) => storage.key(index) ?? '')
  for (const name of names) {
    if (name.startsWith(storagePrefix) && !isRecent(Number(storage.getItem(name)))) storage.removeItem(name)
  }
}
