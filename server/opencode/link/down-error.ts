import { HttpFailure } from '../../http/failure'

/** OpenCode can't be reached. A call that lets it through answers 503 in the form of OpenCode's own errors. */
export class OpenCodeDownError extends HttpFailure {
  constructor(message = 'OpenCode is not running.', options?: ErrorOptions, code = 'opencode-stopped') {
    super(503, message, { _tag: 'ServiceUnavailableError', message, code })
    this.name = 'OpenCodeDownError'
    this.cause = options?.cause
  }
}
