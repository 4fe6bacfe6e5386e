import type { IncomingMessage } from 'node:http'
import { openRequest, sendRequest, type Target } from './http-request'

/** A stream that has sent signs of life and then none for this long is dead, whatever the connection says. */
const longestSilence = 30_000
/** One that never sends any may have hung at its start. A large session can keep it busy for a while, so it is asked twice. */
const longestAnswer = 15_000
/** In letters. What runs in an isolated space may send anything, and must not fill this server's memory. */
const longestEvent = 2 ** 27

type EventReading = {
  /** Called once, before the first event. */
  onOpen(): void
  /** An event as OpenCode wrote it, on one line. */
  onEvent(json: string): void
  signal: AbortSignal
}

/** Reads OpenCode's event stream until it ends, and tells why it did. Rejects when it can't be opened. */
export function readEventStream(target: Target, reading: EventReading): Promise<string> {
  return new Promise((resolve, reject) => {
    const headers = new Headers({ accept: 'text/event-stream' })
    const request = openRequest(target, '/api/event', { method: 'GET', headers, signal: reading.signal, ownConnection: true })
    const hang = new DOMException('OpenCode did not answer when its events were asked for.', 'TimeoutError')
    const timer = setTimeout(() => request.destroy(hang), longestSilence)
    request.on('close', () => clearTimeout(timer))
    // After the first answer this changes nothing any more.
    request.on('error', reject)
    request.on('response', (answer) => {
      clearTimeout(timer)
      if (answer.statusCode !== 200) {
        request.destroy()
        reject(new Error(`OpenCode answered ${answer.statusCode} when its events were asked for.`))
        return
      }
      reading.onOpen()
      follow(answer, reading.onEvent, () => answers(target)).then(resolve)
    })
    request.end()
  })
}

async function answers(target: Target): Promise<boolean> {
  const response = await sendRequest(target, '/api/info', { signal: AbortSignal.timeout(longestAnswer) }).catch(() => null)
  await response?.body?.cancel()
  return response !== null
}

function follow(answer: IncomingMessage, onEvent: (json: string) => void, isAlive: () => Promise<boolean>): Promise<string> {
  // Notices a peer that vanished without a word, also when it never sends signs of life.
  answer.socket.setKeepAlive(true, 10_000)
  answer.setEncoding('utf8')

  let heardAt = performance.now()
  let sendsSignsOfLife = false
  const parser = new EventParser(onEvent, () => (sendsSignsOfLife = true))
  let isAsking = false
  const watch = setInterval(async () => {
    if (isAsking || performance.now() - heardAt < longestSilence) return
    isAsking = true
    const isThere = !sendsSignsOfLife && ((await isAlive()) || (await isAlive()))
    isAsking = false
    if (isThere) heardAt = performance.now()
    else answer.destroy(new Error('no sign of life'))
  }, longestSilence / 6)

  return new Promise((resolve) => {
    answer.on('data', (text: string) => {
      heardAt = performance.now()
      parser.read(text)
      if (parser.heldLetters > longestEvent) answer.destroy(new Error('an event was too long'))
    })
    answer.on('error', (error) => resolve(error.message))
    answer.on('close', () => {
      clearInterval(watch)
      resolve('it was closed')
    })
  })
}

/** Takes server-sent events apart, wherever the pieces of the stream are cut. */
class EventParser {
  readonly #onEvent: (data: string) => void
  readonly #onComment: () => void
  #openLine = ''
  #data = ''

  constructor(onEvent: (data: string) => void, onComment: () => void) {
    this.#onEvent = onEvent
    this.#onComment = onComment
  }

  /** Of the event that has begun. */
  get heldLetters(): number {
    return this.#openLine.length + this.#data.length
  }

  read(text: string): void {
    let start = 0
    for (let end = text.indexOf('\n'); end !== -1; end = text.indexOf('\n', start)) {
      this.#readLine(this.#openLine + text.slice(start, end))
      this.#openLine = ''
      start = end + 1
    }
    // Only ever appended to, never searched: a long event in many pieces costs no more than its length.
    this.#openLine += text.slice(start)
  }

  #readLine(line: string): void {
    const text = line.endsWith('\r') ? line.slice(0, -1) : line
    if (text === '') {
      if (this.#data !== '') this.#onEvent(this.#data)
      this.#data = ''
    } else if (text.startsWith('data:')) {
      // JSON may be spread over several lines; between them a space means the same as a line break.
      this.#data += (this.#data === '' ? '' : ' ') + text.slice(5).trimStart()
    } else if (text.startsWith(':')) this.#onComment()
  }
}
