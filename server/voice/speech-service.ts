import type { SpeechTrouble } from '../../src/contract/speech-trouble'
import { parseUrl } from '../../src/lib/parse-url'
import { readAtMost } from '../http/read-at-most'

// Services that write down speech or speak a text, in the form of OpenAI's.

/** A failure whose message is for the user, who reads it in another language by its code. */
export class SpeechFailure extends Error {
  /** `pause`: so many milliseconds the service wants to be left alone. */
  constructor(
    message: string,
    readonly trouble: SpeechTrouble,
    readonly isLasting = false,
    readonly pause?: number,
  ) {
    super(message)
    this.name = 'SpeechFailure'
  }
}

type Call = 'transcriptions' | 'speech'

/** The address may be that of one call already: people copy it from there. */
export function serviceAddress(address: string, call: Call): URL {
  const url = parseUrl(address.trim())
  if (!url || !/^https?:$/.test(url.protocol))
    throw new SpeechFailure('The address of the speech service has to begin with http:// or https://.', { code: 'web-address' }, true)
  if (url.username || url.password)
    throw new SpeechFailure(
      'Enter the key of the speech service by itself, not as a part of its address.',
      { code: 'key-in-address' },
      true,
    )
  url.pathname = `${url.pathname.replace(/(\/audio\/(transcriptions|speech))?\/*$/, '')}/audio/${call}`
  return url
}

type Request = {
  address: string
  key: string | null
  /** A form, or what goes as JSON. */
  body: FormData | object
  /** Milliseconds. */
  patience: number
  /** Bytes. */
  largestAnswer: number
}

/** Rejects with a SpeechFailure, unless `signal` ends the call. */
export async function callSpeechService(call: Call, request: Request, signal: AbortSignal): Promise<Buffer> {
  const { address, key, body, patience, largestAnswer } = request
  const url = serviceAddress(address, call)
  const isForm = body instanceof FormData
  const end = AbortSignal.timeout(patience)
  try {
    const response = await fetch(url, {
      method: 'POST',
      headers: { ...(key && { authorization: `Bearer ${key}` }), ...(!isForm && { 'content-type': 'application/json' }) },
      body: isForm ? body : JSON.stringify(body),
      // Neither key nor words may follow to another address.
      redirect: 'manual',
      signal: AbortSignal.any([signal, end]),
    })
    if (response.ok) return await readAtMost(response, largestAnswer)
    await response.body?.cancel()
    throw describeRefusal(response, key !== null)
  } catch (error) {
    signal.throwIfAborted()
    if (error instanceof SpeechFailure) throw error
    // Somebody who has waited so long doesn't want to wait as long again.
    if (end.aborted) throw new SpeechFailure('The speech service takes too long to answer.', { code: 'service-slow' }, true)
    throw new SpeechFailure('The speech service cannot be reached.', { code: 'speech-unreachable' })
  }
}

function describeRefusal({ status, headers }: Response, hasKey: boolean): SpeechFailure {
  const pause = Number(headers.get('retry-after')) * 1000 || undefined
  if (status === 401 || status === 403)
    return hasKey
      ? new SpeechFailure('The speech service refuses the key.', { code: 'service-key-refused', words: '' }, true)
      : new SpeechFailure('The speech service wants a key.', { code: 'speech-key-missing' }, true)
  if (status === 404 || (status >= 300 && status < 400))
    return new SpeechFailure(
      'There is no speech service at this address, or it does not know the model.',
      { code: 'speech-elsewhere' },
      true,
    )
  if (status === 429)
    return new SpeechFailure(
      'The speech service takes no more for now: it is busy, or your account there is used up.',
      { code: 'speech-busy' },
      false,
      pause,
    )
  return new SpeechFailure(`The speech service failed (${status}).`, { code: 'service-failed', status, words: '' }, status < 500, pause)
}
