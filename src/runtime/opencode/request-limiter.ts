// Bounds how many configuration and listing requests run at once, so that a window that opens many folders does not
// block its own first screen.

type Queue = { running: number; waiting: (() => void)[]; urgent: (() => void)[] }

const maxRunning = 3
const maxRunningPerQueue = 2

const foreground: Queue = { running: 0, waiting: [], urgent: [] }
const background: Queue = { running: 0, waiting: [], urgent: [] }

export type ConfigRequestPriority = 'normal' | 'active-session'

/** Requests for the session in view ("active-session") overtake the others. */
export function queueConfigRequest<Result>(task: () => Promise<Result>, priority: ConfigRequestPriority = 'normal'): Promise<Result> {
  return runInTurn(foreground, priority === 'active-session' ? foreground.urgent : foreground.waiting, task)
}

/** For work that nobody waits for. One of the places always stays free for the foreground. */
export function queueBackgroundRequest<Result>(task: () => Promise<Result>): Promise<Result> {
  return runInTurn(background, background.waiting, task)
}

async function runInTurn<Result>(queue: Queue, line: (() => void)[], task: () => Promise<Result>): Promise<Result> {
  await new Promise<void>((start) => {
    line.push(start)
    startWaiting()
  })
  try {
    return await task()
  } finally {
    queue.running -= 1
    startWaiting()
  }
}

function startWaiting(): void {
  while (foreground.running + background.running < maxRunning) {
    const queue = [background, foreground].find((one) => {
      return one.running < maxRunningPerQueue && one.urgent.length + one.waiting.length > 0
    })
    const start = queue?.urgent.shift() ?? queue?.waiting.shift()
    if (!queue || !start) return
    queue.running += 1
    start()
  }
}
