/*
 * Tests LocalSpeech with the real engine and with models from a hub on this machine. The hub is
 * opened with one sentence, and that sentence is what the listening models are expected to write
 * down for a hum. Folder, hub and LocalSpeech are shared, so a model that one test has fetched is
 * there for the next unless it is removed.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { listeningModels, speakingModels } from '../../../src/contract/speech-models'
import { readEnvironment } from '../../environment'
import { hum } from '../test-speech-service'
import { LocalSpeech } from './local-speech'
import { openModelHub } from './test-model-hub'

// The real engine with small models: it refuses settings and files in another form than it wants.

const text = 'Good morning, all tests pass.'
/**
 * Never aborted; it only fills the place of a signal.
 */
const { signal } = new AbortController()
let folder: string
let hub: Awaited<ReturnType<typeof openModelHub>>
let speech: LocalSpeech

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'morvalen-speech-'))
  hub = await openModelHub(text)
  speech = new LocalSpeech(readEnvironment({ MORVALEN_DATA_DIR: folder, MORVALEN_MODEL_HUB: hub.address }), { info() {}, warn() {} })
})
afterAll(async () => {
  await Promise.all([...listeningModels, ...speakingModels].map((model) => speech.remove(model)))
  hub.close()
  await rm(folder, { recursive: true, force: true })
})

it.each(listeningModels)('fetches the model $name and writes down all of a long recording', async ({ id }) => {
  const told: (number | null)[] = []
  const half = hum(20).subarray(44)
  const listen = speech.listenWith(id, 'de', (percent) => told.push(percent))
  // Two hums of 20 seconds come back as the sentence twice, so both parts of the recording were
  // written down and joined.
  expect(await listen(Buffer.concat([half, half]), '', signal)).toBe(`${text} ${text}`)
  // The progress begins at 0 percent and ends with null, which says that no download is under way.
  expect([told[0], told.at(-1)]).toEqual([0, null])
  expect(await speech.listenWith(id, '', () => {})(half, '', signal)).toBe(text)
})

it('survives a model that the engine cannot read, and says what to do', async () => {
  const [model] = listeningModels
  const listen = speech.listenWith(model.id, '', () => {})
  await speech.models.waitFor(model, () => {}, signal)
  // Torn only after the download is complete, so that the engine meets the file and not the
  // download.
  await writeFile(speech.models.pathsOf(model).decoder!, 'torn')
  const samples = hum(2).subarray(44)
  await expect(listen(samples, '', signal)).rejects.toThrow('Delete it in the settings and download it again')
  // Does what the message says. The same `listen` then has to work again, with a fresh model and
  // after the engine's failure.
  await speech.remove(model)
  expect(await listen(samples, '', signal)).toBe(text)
})

it('gets over an engine that the system has ended for want of memory', async () => {
  const environment = readEnvironment({ MORVALEN_DATA_DIR: folder, MORVALEN_MODEL_HUB: hub.address })
  // A program that ends itself by SIGKILL at its first message, as the system ends a process when
  // memory runs out.
  const killed = { command: process.execPath, arguments: ['--eval', "process.once('message', () => process.kill(process.pid, 'SIGKILL'))"] }
  // A copy that is changed in place below. This relies on LocalSpeech reading the command from
  // this object whenever it starts an engine.
  const program = { ...killed }
  const weak = new LocalSpeech({ ...environment, speechCommand: program }, { info() {}, warn() {} })
  const samples = hum(2).subarray(44)
  const listen = weak.listenWith(listeningModels[0].id, '', () => {})
  // Even the check for support is a message, so this program does not survive it. The "no" must
  // not be final, as the next `listen` has to succeed.
  expect(await weak.isSupported()).toBe(false)
  Object.assign(program, environment.speechCommand)
  expect(await listen(samples, '', signal)).toBe(text)
  await weak.remove(listeningModels[0])
  // The model is fetched again first, so that the failure expected below is that of the engine and
  // not of a missing model.
  await weak.models.waitFor(listeningModels[0], () => {}, signal)
  Object.assign(program, killed)
  await expect(listen(samples, '', signal)).rejects.toThrow('for want of memory')
})

it.each(speakingModels)('speaks with the model $name', async (model) => {
  const speak = (words: string) => speech.speak(words, model.id, 1, signal)
  // Speaking does not fetch a model by itself, unlike listening above.
  await expect(speak('Hello')).rejects.toThrow('has to be downloaded first')
  await speech.models.waitFor(model, () => {}, signal)
  const wave = await speak('All tests pass.')
  expect(wave.toString('latin1', 0, 4)).toBe('RIFF')
  // More sound for more text shows that the second sentence was spoken, too.
  expect((await speak('All tests pass. Good morning.')).length).toBeGreaterThan(wave.length)
  // Nothing in this text can be spoken, yet it has to give sound data and not an error.
  expect((await speak('✅')).length).toBeGreaterThan(0)
})
