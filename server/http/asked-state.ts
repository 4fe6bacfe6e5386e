import { createHash } from 'node:crypto'
import type { AskedState } from '../../src/contract/asked-state'
import { HttpFailure } from './failure'

/** The state that stands for these facts, for a question about losing them. */
export function stateOf(...facts: unknown[]): string {
  return createHash('sha256').update(JSON.stringify(facts)).digest('base64url')
}

/** Comes right before something is lost for good. `asked`: what the user knew when they agreed. */
export async function refuseIfChanged(asked: AskedState, readState: () => Promise<string | null>): Promise<void> {
  if (asked === undefined || asked === (await readState())) return
  // The calls for files tell their failures apart by the reason.
  throw new HttpFailure(409, 'Something has changed meanwhile, so nothing was done.', { code: 'CHANGED', reason: 'changed' })
}
