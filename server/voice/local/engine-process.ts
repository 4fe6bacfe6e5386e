/*
 * Carries out speech tasks that the parent process sends as messages, and answers each with a
 * result or a reason for its failure. The native package is loaded with the first task, and a
 * model only if it differs from the one held. That model is in `loaded`, which all tasks share,
 * and answers do not name their task, so one has to end before the next is sent.
 */
import { readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { availableParallelism } from 'node:os'
import { speechRate } from '../../../src/contract/speech-format'
import { makeSayable } from './sayable-words'

// A process of its own for the speech engine: models take hundreds of megabytes, and a file that the engine can't read ends it.

type Paths = Record<string, string>
/** `paths`: the model's files, by what they are to the engine. */
export type EngineTask =
  | { kind: 'check' }
  /** `samples`: as they travel. Without a language it is recognized. */
  | { kind: 'listen'; paths: Paths; language: string; samples: Uint8Array }
  | { kind: 'speak'; paths: Paths; speaker: number; text: string }
/**
 * The kind of the task picks the type: a "listen" gives a string, and a union of tasks the union
 * of their results.
 */
export type ResultOf<Task extends EngineTask> = { check: null; listen: string; speak: { samples: Int16Array; rate: number } }[Task['kind']]
/**
 * "loaded" comes before the result, also when the model was already held, so the parent can tell
 * loading from working. A "check" goes without it.
 */
export type EngineMessage = { type: 'loaded' } | { type: 'done'; result: ResultOf<EngineTask> } | { type: 'failed'; reason: string }

// What is used of the package, which has no types of its own.
type Sound = { samples: Float32Array; sampleRate: number }
type Recognizer = {
  createStream(): { acceptWaveform(sound: Sound): void }
  decodeAsync(stream: object): Promise<{ text: string }>
}
type Voice = { generateAsync(request: { text: string; sid: number; speed: number; enableExternalBuffer: boolean }): Promise<Sound> }
type Engine = {
  OfflineRecognizer: { createAsync(config: object): Promise<Recognizer> }
  OfflineTts: { createAsync(config: object): Promise<Voice> }
}

/** The rest of the machine has work, too. */
const numThreads = Math.max(1, Math.min(4, Math.floor(availableParallelism() / 2)))

/**
 * Required within a task and not at the start, so that a package that cannot be loaded is answered
 * as "failed".
 */
let engine: Engine | null = null
const loaded = { name: '', recognizer: null as Recognizer | null, voice: null as Voice | null, lexicon: new Set<string>() }

async function carryOut(task: EngineTask): Promise<ResultOf<EngineTask>> {
  engine ??= createRequire(import.meta.url)('sherpa-onnx-node') as Engine
  if (task.kind === 'check') return null
  // The language belongs to the name because a recognizer is made for one: the same files with
  // "de" and then "en" are loaded twice. The speaker does not, as it is chosen with each request.
  const name = JSON.stringify([task.paths, task.kind === 'listen' && task.language])
  if (loaded.name !== name) {
    loaded.recognizer = task.kind === 'listen' ? await loadRecognizer(engine, task.paths, task.language) : null
    loaded.voice = task.kind === 'speak' ? await loadVoice(engine, task.paths) : null
    loaded.name = name
  }
  tell({ type: 'loaded' })
  return task.kind === 'listen' ? listen(loaded.recognizer!, task.samples) : speak(loaded.voice!, task)
}

/**
 * The files decide the form: with a joiner it is a transducer, without one a Whisper model. Only
 * the latter is told the language.
 */
function loadRecognizer({ OfflineRecognizer }: Engine, { encoder, decoder, joiner, tokens }: Paths, language: string): Promise<Recognizer> {
  const form = joiner
    ? { transducer: { encoder, decoder, joiner }, modelType: 'nemo_transducer' }
    : { whisper: { encoder, decoder, language } }
  return OfflineRecognizer.createAsync({ modelConfig: { ...form, tokens, numThreads } })
}

async function loadVoice({ OfflineTts }: Engine, { model, voices, tokens, lexicon }: Paths): Promise<Voice> {
  // The first word of each line, for makeSayable to know which words the voice can say. The engine
  // reads the same file by its path.
  loaded.lexicon = new Set((await readFile(lexicon!, 'utf8')).split('\n').map((line) => line.split(/\s/, 1)[0]!))
  const form = voices ? { kokoro: { model, voices, tokens, lexicon } } : { vits: { model, tokens, lexicon } }
  return OfflineTts.createAsync({ model: { ...form, numThreads }, maxNumSentences: 1 })
}

async function listen(recognizer: Recognizer, bytes: Uint8Array): Promise<string> {
  const { buffer, byteOffset, byteLength } = bytes
  // The slice copies the bytes to offset 0, because an Int16Array cannot begin at an odd offset of
  // a larger buffer. Dividing brings the samples into the engine's range: -32768 becomes -1 and
  // 16384 becomes 0.5.
  const samples = Float32Array.from(new Int16Array(buffer.slice(byteOffset, byteOffset + byteLength)), (sample) => sample / 32768)
  const stream = recognizer.createStream()
  stream.acceptWaveform({ samples, sampleRate: speechRate })
  const text = (await recognizer.decodeAsync(stream)).text.trim()
  // Of noise, some models only make a remark, such as "[BLANK_AUDIO]".
  return /^[[(][^\])]*[\])]$/.test(text) ? '' : text
}

async function speak(
  voice: Voice,
  { text, speaker }: { text: string; speaker: number },
): Promise<ResultOf<EngineTask & { kind: 'speak' }>> {
  const words = makeSayable(text, loaded.lexicon)
  // Without a single letter, as with a lone emoji, the engine is not asked and a tenth of a second
  // of silence is the answer.
  if (!/\p{L}/u.test(words)) return { samples: new Int16Array(speechRate / 10), rate: speechRate }
  const sound = await voice.generateAsync({ text: words, sid: speaker, speed: 1, enableExternalBuffer: false })
  // Peaks are cut off before the conversion, as 16 bits would wrap: 1.2 would become 39320 and be
  // stored as -26216, a loud crack, where the limit gives 32767.
  return { samples: Int16Array.from(sound.samples, (sample) => Math.max(-1, Math.min(1, sample)) * 32767), rate: sound.sampleRate }
}

function tell(message: EngineMessage): void {
  // `send` is there only if the process was started with a channel to its parent.
  process.send?.(message)
}

process.on('message', (task: EngineTask) => {
  // Both ends are answered, or the parent would wait for a task that has failed. The reason
  // travels as text.
  carryOut(task).then(
    (result) => tell({ type: 'done', result }),
    (error: unknown) => tell({ type: 'failed', reason: String(error) }),
  )
})
// The server that started this process is gone.
process.on('disconnect', () => process.exit())
