import type { IncomingHttpHeaders } from 'node:http'
import { setTimeout as wait } from 'node:timers/promises'
import type { MessageToService, SurfaceFrame } from '../../src/contract/guest-surface'
import { askService, serviceFailure } from './ask-service'

export type Picture = Omit<SurfaceFrame, 'type' | 'seq'> & { bytes: Buffer }

const path = '/surface'
const largestPicture = 32 * 1024 * 1024
/** In pixels, somewhat more than any screen has. Windows stand still while they draw much more. */
const largestArea = 8_192 * 4_608
const largestCopy = 4 * 1024 * 1024
/** In milliseconds. A service that answers without anything new is not asked without a rest. */
const rest = 50

/** The next picture of a service: it answers once it has another one, and the first time at once. Null: it shows no screen any more. */
export async function askPicture(socketPath: string, isFirst: boolean, signal: AbortSignal): Promise<Picture | null> {
  for (;;) {
    const { status, headers, body } = await askService(socketPath, {
      method: 'GET',
      path: isFirst ? `${path}?first` : path,
      signal,
      largest: largestPicture,
    })
    if (status === 410) return null
    if (status === 200) return { ...describePicture(headers), bytes: body }
    if (status !== 204) throw serviceFailure(`The service answered ${status} in place of a picture.`)
    await wait(rest, undefined, { signal })
  }
}

function describePicture(headers: IncomingHttpHeaders): Omit<Picture, 'bytes'> {
  const [width, height] = ['x-width', 'x-height'].map((name) => Number(headers[name]))
  const mime = headers['content-type'] ?? ''
  const isSize = (length: number | undefined) => Number.isInteger(length) && length! > 0 && length! <= 16_384
  if (!isSize(width) || !isSize(height) || width! * height! > largestArea || !/^image\/[\w.+-]{1,80}$/.test(mime))
    throw serviceFailure('The service does not say what its picture is like.')
  const title = readTitle(headers['x-title'])
  return { width: width!, height: height!, mime, agentActive: headers['x-agent-active'] === 'true', ...(title && { title }) }
}

/** Headers take no letters but those of English. */
function readTitle(written: string | string[] | undefined): string {
  try {
    return decodeURIComponent(String(written ?? '')).slice(0, 300)
  } catch {
    return ''
  }
}

/** Tells a service what happens, in its order and each time all that has come together. */
export class ServiceLetters {
  #waiting: MessageToService[] = []
  #isSending = false

  constructor(
    private readonly socketPath: string,
    private readonly signal: AbortSignal,
  ) {}

  send(message: MessageToService): void {
    const last = this.#waiting.at(-1)
    if (message.type === 'input' && last?.type === 'input') last.events.push(...message.events)
    else this.#waiting.push(message.type === 'input' ? { ...message, events: [...message.events] } : message)
    if (!this.#isSending) void this.#sendAll()
  }

  async #sendAll(): Promise<void> {
    this.#isSending = true
    for (let message; (message = this.#waiting.shift());) await this.#post(message).catch(() => {})
    this.#isSending = false
  }

  /** What was copied on the screen last. */
  async copy(): Promise<string> {
    // The keys that have copied it come first.
    while (this.#isSending) await wait(rest / 10, undefined, { signal: this.signal })
    const { status, body } = await this.#post({ type: 'clipboard-read' })
    return status === 200 ? body.toString('utf8') : ''
  }

  #post(message: MessageToService) {
    return askService(this.socketPath, { method: 'POST', path, body: JSON.stringify(message), signal: this.signal, largest: largestCopy })
  }
}
