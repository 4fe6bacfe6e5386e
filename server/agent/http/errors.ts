import { openCodeErrorStatuses } from '../../../src/contract/opencode-errors'

/** A failure in the published form: `{ _tag, message, ... }` with the status that belongs to the tag. */
export class ApiError extends Error {
  constructor(
    readonly tag: keyof typeof openCodeErrorStatuses,
    message: string,
    readonly fields: Record<string, unknown> = {},
  ) {
    super(message)
    this.name = 'ApiError'
  }

  toResponse(): Response {
    return Response.json({ _tag: this.tag, message: this.message, ...this.fields }, { status: openCodeErrorStatuses[this.tag] })
  }
}

export function messageNotFound(sessionID: string, messageID: string): ApiError {
  return new ApiError('MessageNotFoundError', `There is no message ${messageID} in this session`, { sessionID, messageID })
}
