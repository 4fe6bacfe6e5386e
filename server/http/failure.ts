/** A refusal or failure that the caller is told of as it stands: a plain sentence, no secrets, no stack. */
export class HttpFailure extends Error {
  constructor(
    readonly status: number,
    message: string,
    /** Further fields of the answer, such as `code` or `reason`. */
    readonly fields: Record<string, unknown> = {},
  ) {
    super(message)
    this.name = 'HttpFailure'
  }

  toResponse(): Response {
    return Response.json({ error: this.message, ...this.fields }, { status: this.status, headers: { 'cache-control': 'no-store' } })
  }
}
