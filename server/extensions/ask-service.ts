/*
 * Sends one HTTP request to a local socket and gathers the whole answer in memory, up to a limit.
 * A broken connection, an abort and an answer that is too large reject with a failure of status
 * 502; an error status of the service itself is an ordinary answer here.
 */
import { type IncomingHttpHeaders, request as startRequest } from 'node:http'
import { HttpFailure } from '../http/failure'

type Question = {
  method: string
  path: string
  body?: string
  signal: AbortSignal
  /** In bytes. */
  largest: number
}

/** Asks the service of an extension, which answers HTTP at a socket of its own. */
export function askService(socketPath: string, { method, path, body, signal, largest }: Question) {
  return new Promise<{ status: number; headers: IncomingHttpHeaders; body: Buffer }>((resolve, reject) => {
    // An abort reaches the same error handlers as a lost connection, so the signal decides which
    // sentence is true.
    const fail = () =>
      reject(
        serviceFailure(
          signal.aborted
            ? 'The service of this extension was stopped, or takes too long.'
            : 'The service of this extension does not answer.',
        ),
      )
    const headers = {
      host: 'localhost',
      ...(body === undefined ? {} : { 'content-type': 'application/json', 'content-length': Buffer.byteLength(body) }),
    }
    const asked = startRequest({ socketPath, method, path, headers, signal }, (answer) => {
      const chunks: Buffer[] = []
      let size = 0
      answer.on('data', (chunk: Buffer) => {
        chunks.push(chunk)
        size += chunk.length
        if (size <= largest) return
        // An answer of exactly the limit passes. A promise settles only once, so an error that
        // follows the destruction can't replace the reason given next.
        answer.destroy()
        reject(serviceFailure('The answer of the service is too large.'))
      })
      answer.on('error', fail)
      answer.on('end', () => resolve({ status: answer.statusCode ?? 502, headers: answer.headers, body: Buffer.concat(chunks) }))
    })
    asked.on('error', fail)
    asked.end(body)
  })
}

export function serviceFailure(sentence: string): HttpFailure {
  return new HttpFailure(502, sentence, { code: 'HOST_REJECTED' })
}
