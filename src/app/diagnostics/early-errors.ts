// What fails while the window starts, until the code that describes it has arrived.

export type EarlyError = ErrorEvent | PromiseRejectionEvent

const kept = 20
let errors: EarlyError[] = []

function keep(event: Event): void {
  if (errors.length < kept) errors.push(event as EarlyError)
}

addEventListener('error', keep, true)
addEventListener('unhandledrejection', keep)

/** For whoever listens from now on. */
export function takeEarlyErrors(): readonly EarlyError[] {
  removeEventListener('error', keep, true)
  removeEventListener('unhandledrejection', keep)
  const taken = errors
  errors = []
  return taken
}
