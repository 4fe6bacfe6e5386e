/*
 * Tests dictation from the socket to the text, with a running server, a speech service of the
 * tests' own and clients that talk as the window does. By default the samples carry numbers and
 * the service answers with the numbers it heard, so the final text shows which samples arrived,
 * and in what order. Server, service and folder are shared by all tests; the answer, the requests
 * heard and the settings are set anew before each. `dictate` plays a whole recording, while tests
 * that act in the middle of one use `connect`.
 */
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { WebSocket } from 'ws'
import { speechFormat, speechRate } from '../../src/contract/speech-format'
import { type DictationAnswer, type DictationRequest, openAiAddress } from '../../src/contract/voice'
import { windowHeader } from '../../src/contract/window-header'
import { readEnvironment } from '../environment'
import { TestOpenCode } from '../opencode/test-opencode'
import { type RunningServer, startServer } from '../start'
import { type Heard, openSpeechService } from './test-speech-service'

let folder: string
let server: RunningServer
let service: Awaited<ReturnType<typeof openSpeechService>>
const openCode = new TestOpenCode()

// OpenCode and the speech service start first, because their addresses go into the environment and
// the settings.
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'morvalen-voice-'))
  await openCode.start()
  service = await openSpeechService(nameSamples)
  const environment = readEnvironment({ PORT: '0', MORVALEN_DATA_DIR: folder, OPENCODE_URL: openCode.address })
  server = await startServer(environment, { info() {}, warn() {} })
})

// The server goes first, as it uses the other two, and the folder last, when nothing writes to it
// any more.
afterAll(async () => {
  await server.close()
  service.close()
  await openCode.stop()
  await rm(folder, { recursive: true, force: true })
})

beforeEach(async () => {
  service.answer = nameSamples
  // Emptied in place, because the service goes on adding to this same array. `service.spoken` is
  // not emptied and keeps what earlier tests had spoken.
  service.heard.length = 0
  await server.services.settings.change({
    sttProvider: 'openai-compatible',
    sttServerUrl: service.address,
    sttModel: 'fast',
    sttLanguage: 'en',
  })
})

/** Every sample says its own number, up to this one. So the noise rises and falls, with pauses in between. */
const cycle = 60_000

/**
 * Sample 0 is -30000, sample 30000 is 0 and sample 59999 is 29999, then it begins again. So all
 * numbers fit into 16 bits.
 */
function numberedSpeech(seconds: number): Buffer {
  return Buffer.from(Int16Array.from({ length: seconds * speechRate }, (_, index) => (index % cycle) - cycle / 2).buffer)
}

/** "160+320": 320 samples without a gap, from number 160 on. */
function nameSamples({ samples }: Heard): string {
  // Undoes the shift of numberedSpeech: a first sample of -29840 is number 160. A missing or
  // repeated sample breaks the sequence and gives "torn", which no test accepts.
  const first = samples[0]! + cycle / 2
  const isWhole = samples.every((sample, index) => sample === ((first + index) % cycle) - cycle / 2)
  return isWhole ? `${first}+${samples.length}` : 'torn'
}

async function connect() {
  const socket = new WebSocket(`${server.address.replace('http', 'ws')}/api/dictation/ws`, { headers: { [windowHeader]: '1' } })
  const answers: DictationAnswer[] = []
  // Has to listen before the opening is awaited, or the "ready" that the server sends at once
  // could be missed.
  socket.on('message', (data) => answers.push(JSON.parse(String(data)) as DictationAnswer))
  await once(socket, 'open')
  return {
    socket,
    answers,
    send: (request: DictationRequest) => socket.send(JSON.stringify(request)),
    async wait(...types: DictationAnswer['type'][]) {
      // Finds the first answer of these types, even one that came before the call. It can't be
      // used to wait for a second one of the same type.
      await expect.poll(() => answers.some(({ type }) => types.includes(type)), { timeout: 10_000 }).toBe(true)
      return answers.find(({ type }) => types.includes(type))!
    },
  }
}

/** The last answer to a recording that is sent as quickly as after a lost connection. */
async function dictate(speech: Buffer, { leftOut = -1 } = {}): Promise<{ end: DictationAnswer; answers: DictationAnswer[] }> {
  const { socket, answers, send, wait } = await connect()
  const dictationId = 'one'
  send({ type: 'start', dictationId, format: speechFormat })
  // In bytes: a tenth of a second, at two bytes for each sample. One second thus makes 10 chunks,
  // with a `finalSeq` of 9.
  const size = speechRate / 5
  const chunks = Math.ceil(speech.length / size)
  for (let seq = 0; seq < chunks; seq += 1) {
    // The chunk left out keeps its number, so the server can notice the gap. The default of -1
    // leaves out none.
    if (seq !== leftOut) send({ type: 'chunk', dictationId, seq, audio: speech.subarray(seq * size, (seq + 1) * size).toString('base64') })
  }
  send({ type: 'finish', dictationId, finalSeq: chunks - 1 })
  const end = await wait('final', 'error')
  socket.close()
  return { end, answers }
}

// Each piece must begin where the one before it ended, with numbers that start again after 60_000.
// In "0+40000 40000+30000 10000+500" the third is right, as 70000 % 60000 is 10000. An error has
// no pieces, so the sum of 0 fails the test.
it.each([1, 24, 100])('makes the text from every sample once and in order, in %i seconds of speech', async (seconds) => {
  const { end } = await dictate(numberedSpeech(seconds))
  const pieces = 'text' in end ? end.text.split(' ').map((piece) => piece.split('+').map(Number)) : []
  let heard = 0
  for (const [first, length] of pieces) {
    expect(first).toBe(heard % cycle)
    heard += length!
  }
  expect(heard).toBe(seconds * speechRate)
  expect(service.heard[0]!.fields).toMatchObject({ model: 'fast', language: 'en' })
})

it('tells the words while they are spoken, also after the service has failed for a while', async () => {
  const { socket, send, wait, answers } = await connect()
  // Here the function writes the response itself, and null says that there is no text left to
  // send.
  service.answer = (_, response) => {
    response.writeHead(503).end()
    return null
  }
  const say = (seq: number) => send({ type: 'chunk', dictationId: 'one', seq, audio: numberedSpeech(3).toString('base64') })
  send({ type: 'start', dictationId: 'one', format: speechFormat })
  say(0)
  expect(await wait('trouble')).toMatchObject({ error: 'The speech service failed (503).' })
  service.answer = () => 'Good morning'
  say(1)
  expect(await wait('partial')).toMatchObject({ text: 'Good morning' })
  // The trouble must also be taken back, by an answer whose error is null. It is polled as the
  // last answer, since the first "trouble" is still in the list.
  await expect.poll(() => answers.at(-1)).toMatchObject({ type: 'trouble', error: null })
  socket.close()
})

it('goes on with another service as soon as the settings name it, and leaves nothing out', async () => {
  // This service takes a request and never answers it.
  const silent = await openSpeechService(() => new Promise(() => {}))
  await server.services.settings.change({ sttServerUrl: silent.address })
  // Not awaited yet, because the settings have to change while the first service still holds the
  // request.
  const ending = dictate(numberedSpeech(3))
  await expect.poll(() => silent.heard.length).toBe(1)
  await server.services.settings.change({ sttServerUrl: service.address })
  // The text begins at sample 0, so what the silent service had been given was sent again to the
  // other one.
  expect((await ending).end).toMatchObject({ type: 'final', text: `0+${3 * speechRate}` })
  silent.close()
})

/**
 * Makes an answer that has only a status and no text.
 */
const refuse =
  (status: number): typeof service.answer =>
  (_, response) => {
    response.writeHead(status).end()
    return null
  }

// Each row has a name, the settings that differ from those of beforeEach, the answer of the
// service and the sentence expected. In the first two rows the service is never asked, so their
// answer does not matter.
it.each<[string, Record<string, string>, typeof service.answer, string]>([
  ['neither address nor key', { sttServerUrl: '' }, nameSamples, expect.stringContaining('No speech service is set up.') as string],
  ['nobody at the address', { sttServerUrl: 'http://127.0.0.1:9/v1' }, nameSamples, 'The speech service cannot be reached.'],
  ['no key', {}, refuse(401), 'The speech service wants a key.'],
  [
    'another page',
    {},
    (_, response) => (response.end('<html>'), null),
    'The answer of the speech service cannot be read. Check its address.',
  ],
  ['a failure', {}, refuse(500), 'The speech service failed (500).'],
])('says what is wrong: %s', async (_, settings, answer, sentence) => {
  await server.services.settings.change(settings)
  service.answer = answer
  const { end } = await dictate(numberedSpeech(1))
  expect(end).toMatchObject({ type: 'error', error: sentence })
})

it('waits out a failure of a few seconds', async () => {
  // Refuses for 2.5 seconds from here on and then answers. The failure must be tried again within
  // the recording, unlike the lasting 500 above, which ends in an error.
  const mendedAt = Date.now() + 2_500
  service.answer = (heard, response) => (Date.now() < mendedAt ? refuse(503)(heard, response) : 'Good morning')
  expect((await dictate(numberedSpeech(1))).end).toMatchObject({ type: 'final', text: 'Good morning' })
})

it('never passes a part of a recording for the whole', async () => {
  // Two seconds are 20 chunks. The server takes 0 to 2 and drops the rest for want of number 3, so
  // it has 3 chunks where a `finalSeq` of 19 needs 20.
  const { end } = await dictate(numberedSpeech(2), { leftOut: 3 })
  expect(end).toMatchObject({ type: 'error', error: 'Parts of the recording did not arrive.' })
})

it('makes no words of silence', async () => {
  // Three seconds, as each sample takes two bytes. The service must not even be asked, since it
  // could make up words.
  const { end } = await dictate(Buffer.alloc(speechRate * 6))
  expect(end).toMatchObject({ type: 'final', text: '' })
  expect(service.heard).toEqual([])
})

it('sends a key only to the service it was entered for, and shows it to nobody', async () => {
  const save = async (body: object) => {
    const answer = await fetch(`${server.address}/api/voice/keys/dictation`, { method: 'PUT', body: JSON.stringify(body) })
    return answer.json()
  }
  // Dictates once and gives the authorization header that came with the latest request.
  const heardKey = async () => {
    await dictate(numberedSpeech(1))
    return service.heard.at(-1)?.authorization
  }
  const { origin } = new URL(service.address)
  expect(await save({ key: 'secret', address: service.address })).toEqual({ keys: { dictation: origin } })
  expect(await heardKey()).toBe('Bearer secret')
  // Reaches the same service under another origin, so the key has to stay behind although the
  // listener is the same.
  const elsewhere = service.address.replace('127.0.0.1', 'localhost')
  await server.services.settings.change({ sttServerUrl: elsewhere })
  expect(await heardKey()).toBeUndefined()
  // Speaking aloud follows the same rule: the first address gets the key, the second does not.
  for (const baseURL of [service.address, elsewhere]) {
    const answer = await fetch(`${server.address}/api/tts/speak`, {
      method: 'POST',
      body: JSON.stringify({ text: 'Hello', voice: 'nova', baseURL }),
    })
    expect(answer.headers.get('content-type')).toBe('audio/wav')
  }
  expect(service.spoken.map(({ authorization }) => authorization)).toEqual(['Bearer secret', undefined])
  // A key of null removes the saved one, so that later tests begin without it. The answers name
  // only the origin a key belongs to, never the key.
  expect(await save({ key: null, address: '' })).toEqual({ keys: {} })
})

it('needs only a key for OpenAI', async () => {
  const saveKey = (key: string | null) =>
    fetch(`${server.address}/api/voice/keys/dictation`, {
      method: 'PUT',
      body: JSON.stringify({ key, address: openAiAddress }),
    })
  await server.services.settings.change({ sttServerUrl: '' })
  await saveKey('secret')
  // Kept before the spy is set, or the spy would call itself for requests that go elsewhere.
  const reach = globalThis.fetch
  // The server runs in the same process, so its requests pass through here. The reply gives the
  // authorization header back as the text, and the final answer thus shows which key was sent.
  const spy = vi.spyOn(globalThis, 'fetch').mockImplementation(async (target, init) => {
    if (!String(target).startsWith(openAiAddress)) return reach(target, init)
    return Response.json({ text: new Headers(init?.headers).get('authorization') })
  })
  const { end } = await dictate(numberedSpeech(1))
  // The spy and the key are cleared away before the check, so that a failure here does not reach
  // into other tests.
  spy.mockRestore()
  await saveKey(null)
  expect(end).toMatchObject({ type: 'final', text: 'Bearer secret' })
})
