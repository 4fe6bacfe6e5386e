import { z } from 'zod'
import { speechRate } from '../../src/contract/speech-format'
import { callSpeechService, SpeechFailure } from './speech-service'

type TranscriptionService = { address: string; key: string | null; model: string; language: string }

const largestAnswer = 1024 * 1024
const answerForm = z.object({ text: z.string() })
const defaultModel = 'whisper-1'
/** Services read the words before a piece to get its names and its spelling right. */
const longestContext = 400

/** Rejects with a SpeechFailure, unless `signal` ends the call. */
export async function transcribe(service: TranscriptionService, samples: Buffer, before: string, signal: AbortSignal): Promise<string> {
  const { address, key, model, language } = service
  const form = new FormData()
  form.set('file', new Blob([waveHeader(samples.length), new Uint8Array(samples)], { type: 'audio/wav' }), 'speech.wav')
  form.set('model', model.trim() || defaultModel)
  form.set('response_format', 'json')
  if (language) form.set('language', language)
  if (before) form.set('prompt', before.slice(-longestContext))
  const answer = await callSpeechService(
    'transcriptions',
    { address, key, body: form, patience: longestCall(samples), largestAnswer },
    signal,
  )
  return readText(answer.toString())
}

/** Engines on small machines need about as long as the speech itself. */
function longestCall(samples: Buffer): number {
  return 60_000 + Math.ceil(samples.length / 2 / speechRate) * 1000
}

function readText(answer: string): string {
  try {
    return answerForm.parse(JSON.parse(answer)).text.trim()
  } catch {
    throw new SpeechFailure('The answer of the speech service cannot be read. Check its address.', { code: 'speech-elsewhere' }, true)
  }
}

/** Of a file with so many bytes of speech. `rate`: samples a second. */
export function waveHeader(size: number, rate = speechRate): Buffer<ArrayBuffer> {
  const header = Buffer.alloc(44)
  header.write('RIFF', 0)
  header.writeUInt32LE(36 + size, 4)
  header.write('WAVEfmt ', 8)
  header.writeUInt32LE(16, 16)
  header.writeUInt16LE(1, 20)
  header.writeUInt16LE(1, 22)
  header.writeUInt32LE(rate, 24)
  header.writeUInt32LE(rate * 2, 28)
  header.writeUInt16LE(2, 32)
  header.writeUInt16LE(16, 34)
  header.write('data', 36)
  header.writeUInt32LE(size, 40)
  return header
}
