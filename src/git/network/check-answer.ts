import { hasOperationEnded, type NetworkOperation, type Transfer } from '../../contract/git-network'
import type { ErrorCode } from '../../lib/error-code'
import { isSameContent } from '../../sync/same-content'

export class MalformedOperationError extends Error {
  readonly code: ErrorCode = 'unusable-answer'

  constructor() {
    super('Malformed Git network operation response')
  }
}

/**
 * A confused or replaced server must not pass off another operation as this one: it is still that of the same server, no step was
 * undone, and what had ended has not changed.
 */
export function checkNetworkOperationAnswer<Operation extends NetworkOperation | Transfer>(known: Operation, fresh: Operation): Operation {
  const essence = ({ operationId, runtimeIdentity, transport, target }: Operation) => {
    return [operationId, runtimeIdentity, transport, target]
  }
  const keptSteps = known.completedSteps.every((step) => fresh.completedSteps.includes(step))
  const keptEnd = !hasOperationEnded(known) || known.state === fresh.state
  if (!isSameContent(essence(known), essence(fresh)) || !keptSteps || !keptEnd) throw new MalformedOperationError()
  return fresh
}
