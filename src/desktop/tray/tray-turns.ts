/** Of all windows of the application: who holds it fills the menu. The browser passes it on when a window closes or crashes. */
const lockName = 'morvalen.tray'

/**
 * All main windows share one menu. The one that had the focus last fills it, and after it another one. `change` hears whether it is
 * this window's turn. Answers how to take the menu, and how to leave it to the others for good.
 */
export function takeTurns(change: (isOurs: boolean) => void): { take(): void; stop(): void } {
  const locks = globalThis.navigator?.locks as LockManager | undefined
  // Without locks nobody can tell the others: each window fills it when it is used.
  if (!locks) {
    change(true)
    return { take: () => change(true), stop() {} }
  }
  let isOurs = false
  let isOver = false
  let release = () => {}
  let queued = new AbortController()

  const hold = () =>
    new Promise<void>((resolve) => {
      release = resolve
      isOurs = true
      change(true)
    })
  const lose = () => {
    if (isOver) return
    isOurs = false
    change(false)
    wait()
  }
  const wait = () => {
    const own = new AbortController()
    queued = own
    locks.request(lockName, { signal: own.signal }, hold).catch(() => own.signal.aborted || lose())
  }
  wait()
  return {
    take() {
      if (isOurs || isOver) return
      queued.abort()
      locks.request(lockName, { steal: true }, hold).catch(lose)
    },
    stop() {
      isOver = true
      queued.abort()
      release()
    },
  }
}
