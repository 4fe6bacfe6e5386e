import { registerRuntimeReset } from './switch-reset'

// A window that starts has hundreds of questions, and a browser sends a server six at a time, over all tabs. What the user needs
// goes first: every room that asks for many things waits here for its turn.

/** What is no step of its own comes behind them all: worktrees, branches, folders that are gone. */
const steps = ['session', 'requests', 'lists'] as const
/** The messages on screen; what waits for the user, in all projects; the newest sessions. */
export type StartStep = (typeof steps)[number]

/** Whatever holds a step up, the others go on. */
const longestStart = 10_000

/** Empty where no window starts: then everybody's turn has come. */
const running = new Map<StartStep, { ended: Promise<void>; end(): void }>()
/** Set for good once the first start has begun. */
let timer: ReturnType<typeof setTimeout> | undefined

export function beginStart(): void {
  endStart()
  for (const step of steps) {
    let end = () => {}
    const ended = new Promise<void>((resolve) => (end = resolve))
    running.set(step, { ended, end })
  }
  timer = setTimeout(endStart, longestStart)
}

function endStart(): void {
  clearTimeout(timer)
  for (const { end } of running.values()) end()
  running.clear()
}

export function endStartStep(step: StartStep): void {
  running.get(step)?.end()
}

/** Resolves when all steps before this one have ended; without a step, when all have. */
export async function awaitStartTurn(step?: StartStep): Promise<void> {
  const earlier = step ? steps.slice(0, steps.indexOf(step)) : steps
  await Promise.all(earlier.map((one) => running.get(one)?.ended))
}

/** Another server has everything to tell anew. */
registerRuntimeReset('first', () => {
  if (timer !== undefined) beginStart()
})
