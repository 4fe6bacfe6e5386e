import { z } from 'zod'
import { speechRate } from '../../src/contract/speech-format'
import { parseUrl } from '../../src/lib/parse-url'
import { readAtMost } from '../http/read-at-most'

// Any service that transcribes in the form of OpenAI's: a recording goes there, its text comes back.

export type SpeechService = { address: string; key: string | null; model: string; language: string }

/** Its message is for the user. */
export class SpeechFailure extends Error {
  constructor(message: string, readonly isLasting = false) {
    super(message)
    this.name = 'SpeechFailure'
  }
}

const largestAnswer = 1024 * 1024
const answerForm = z.object({ text: z.string() })
const defaultModel = 'whisper-1'
/** Services read the words before a piece to get its names and its spelling right. */
const longestContext = 400

export function transcriptionAddress(address: string): URL {
  const url = parseUrl(address.trim())
  if (!url || !/^https?:$/.test(url.protocol)) throw new SpeechFailure('The address of the speech service has to begin with http:// or https://.', true)
  if (url.username || url.password) throw new SpeechFailure('Enter the key of the speech service by itself, not as a part of its address.', true)
  url.pathname = `${url.pathname.replace(/(\/audio\/transcriptions)?\/*$/, '')}/audio/transcriptions`
  return url
}

/** Rejects with a SpeechFailure, unless `signal` ends the call. */
export async function transcribe(service: SpeechService, samples: Buffer, before: string, signal: AbortSignal): Promise<string> {
  const url = transcriptionAddress(service.address)
  const form = new FormData()
  form.set('file', new Blob([waveHeader(samples.length), new Uint8Array(samples)], { type: 'audio/wav' }), 'speech.wav')
  form.set('model', service.model.trim() || defaultModel)
  form.set('response_format', 'json')
  if (service.language) form.set('language', service.language)
  if (before) form.set('prompt', before.slice(-longestContext))
  const patience = AbortSignal.timeout(longestCall(samples))
  try {
    const response = await fetch(url, {
      method: 'POST',
      headers: service.key ? { authorization: `Bearer ${service.key}` } : {},
      body: form,
      // Neither key nor voice may follow to another address.
      redirect: 'manual',
      signal: AbortSignal.any([signal, patience]),
    })
    if (!response.ok) {
      await response.body?.cancel()
      throw describeRefusal(response.status, service.key !== null)
    }
    const answer = (await readAtMost(response, largestAnswer)).toString()
    return readText(answer)
  } catch (error) {
    signal.throwIfAborted()
    if (error instanceof SpeechFailure) throw error
    throw new SpeechFailure(patience.aborted ? 'The speech service takes too long to answer.' : 'The speech service cannot be reached.')
  }
}

/** Engines on small machines need about as long as the speech itself. */
function longestCall(samples: Buffer): number {
  return 60_000 + Math.ceil(samples.length / 2 / speechRate) * 1000
}

function readText(answer: string): string {
  try {
    return answerForm.parse(JSON.parse(answer)).text.trim()
  } catch {
    throw new SpeechFailure('The answer of the speech service cannot be read. Check its address.', true)
  }
}

function describeRefusal(status: number, hasKey: boolean): SpeechFailure {
  if (status === 401 || status === 403) return new SpeechFailure(hasKey ? 'The speech service refuses the key.' : 'The speech service wants a key.', true)
  if (status === 404 || (status >= 300 && status < 400)) return new SpeechFailure('There is no speech service at this address, or it does not know the model.', true)
  if (status === 429) return new SpeechFailure('The speech service takes no more for now: it is busy, or your account there is used up.')
  return new SpeechFailure(`The speech service failed (${status}).`, status < 500)
}

function waveHeader(size: number): Buffer<ArrayBuffer> {
  const header = Buffer.alloc(44)
  header.write('RIFF', 0)
  header.writeUInt32LE(36 + size, 4)
  header.write('WAVEfmt ', 8)
  header.writeUInt32LE(16, 16)
  header.writeUInt16LE(1, 20)
  header.writeUInt16LE(1, 22)
  header.writeUInt32LE(speechRate, 24)
  header.writeUInt32LE(speechRate * 2, 28)
  header.writeUInt16LE(2, 32)
  header.writeUInt16LE(16, 34)
  header.write('data', 36)
  header.writeUInt32LE(size, 40)
  return header
}
