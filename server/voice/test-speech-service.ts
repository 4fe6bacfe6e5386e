/*
 * Answers real HTTP requests on the loopback address in place of a speech service, so that a
 * caller is tested together with what it sends. A request is read whole and then told apart by its
 * path: one for speech is noted in `spoken` and answered by `speak`, a recording is unpacked from
 * its form, noted in `heard` and answered by `answer`. Both functions are looked up on the shared
 * `service` object at the time of the call, so replacing them works while the server runs.
 */
import { once } from 'node:events'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { speechRate } from '../../src/contract/speech-format'
import { waveHeader } from './transcription-service'

// For tests: a speech service in the common form, which can say what it heard.

export type Heard = { samples: Int16Array; fields: Record<string, string>; authorization: string | undefined }
type Spoken = { input: string; voice: string; model: string; authorization: string | undefined }
/** The sound, or the status of a refusal. */
type Speak = (spoken: Spoken) => Buffer | number | Promise<Buffer | number>
type Answer = (heard: Heard, response: ServerResponse) => string | null | Promise<string | null>

/**
 * A sine of about 75 samples a wave (2π × 12); its peak of 3,000 stays well inside 16 bits.
 */
export function hum(seconds: number): Buffer {
  const samples = Int16Array.from({ length: seconds * speechRate }, (_, index) => 3_000 * Math.sin(index / 12))
  return Buffer.concat([waveHeader(samples.byteLength), Buffer.from(samples.buffer)])
}

/** `answer` gives the text of a recording, or null when it has answered by itself. It and `speak` can be replaced. */
export async function openSpeechService(answer: Answer) {
  const service = {
    answer,
    heard: [] as Heard[],
    spoken: [] as Spoken[],
    speak: (() => hum(1)) as Speak,
    address: '',
    close: () => void server.close(),
  }
  const server = createServer(async (request, response) => {
    const chunks: Buffer[] = []
    try {
      for await (const chunk of request) chunks.push(chunk as Buffer)
    } catch {
      // Whoever asked no longer wants to know.
      return
    }
    if (request.url === '/v1/audio/speech') {
      const spoken = { ...(JSON.parse(String(Buffer.concat(chunks))) as Spoken), authorization: request.headers.authorization }
      service.spoken.push(spoken)
      const sound = await service.speak(spoken)
      return void (typeof sound === 'number' ? response.writeHead(sound).end() : response.end(sound))
    }
    if (request.url !== '/v1/audio/transcriptions') return void response.writeHead(404).end()
    const form = await new Response(Buffer.concat(chunks), {
      headers: { 'content-type': request.headers['content-type'] ?? '' },
    }).formData()
    const wave = Buffer.from(await (form.get('file') as File).arrayBuffer())
    // `buffer` is all the memory behind the view, so the slice counts from `byteOffset`. Slicing
    // copies, and the copy starts at 0: an Int16Array can't begin at an odd offset. 44 is the
    // length of what `waveHeader` writes.
    const samples = new Int16Array(wave.subarray(44).buffer.slice(wave.byteOffset + 44, wave.byteOffset + wave.length))
    const fields = Object.fromEntries([...form].filter((entry): entry is [string, string] => typeof entry[1] === 'string'))
    const heard = { samples, fields, authorization: request.headers.authorization }
    service.heard.push(heard)
    const text = await service.answer(heard, response)
    if (text !== null) response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify({ text }))
  }).listen(0, '127.0.0.1')
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await once(server, 'listening')
  service.address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`
  return service
}
