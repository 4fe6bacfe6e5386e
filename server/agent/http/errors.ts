/** A failure in the published form: `{ _tag, message, ... }` with the status that belongs to the tag. */
export class ApiError extends Error {
  constructor(
    readonly tag: keyof typeof statuses,
    message: string,
    readonly fields: Record<string, unknown> = {},
  ) {
    super(message)
    this.name = 'ApiError'
  }

  toResponse(): Response {
    return Response.json({ _tag: this.tag, message: this.message, ...this.fields }, { status: statuses[this.tag] })
  }
}

const statuses = {
  InvalidRequestError: 400,
  InvalidCursorError: 400,
  FormInvalidAnswerError: 400,
  UnauthorizedError: 401,
  ForbiddenError: 403,
  AgentNotFoundError: 404,
  CommandNotFoundError: 404,
  FormNotFoundError: 404,
  McpServerNotFoundError: 404,
  MessageNotFoundError: 404,
  PermissionNotFoundError: 404,
  ProviderNotFoundError: 404,
  SessionNotFoundError: 404,
  ShellNotFoundError: 404,
  SkillNotFoundError: 404,
  ConflictError: 409,
  FormAlreadySettledError: 409,
  SessionBusyError: 409,
  InstructionEntryValueTooLargeError: 413,
  CommandEvaluationError: 500,
  UnknownError: 500,
  ServiceUnavailableError: 503,
} as const
