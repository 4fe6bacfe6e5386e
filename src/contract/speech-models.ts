import { z } from 'zod'
import { speechTrouble } from './speech-trouble'

// Speech models that run on the server's own machine: what can be had, and the calls that fetch and remove them.

type SpeechModel = {
  id: string
  name: string
  /** What has to be downloaded, about. */
  megabytes: number
  /** At the hub for models. */
  repository: string
  /** The names of its files there, by what they are to the engine. */
  files: Record<string, string>
}

/** Writes down what is said. Scores are out of 5. */
export type ListeningModel = SpeechModel & { languages: 'world' | 'europe'; accuracy: number; speed: number }
/** Reads aloud. `language` is the one that it speaks. Each voice has a number in the model. */
export type SpeakingModel = SpeechModel & { language: string; voices: readonly { name: string; speaker: number }[] }

function whisper(size: string, name: string, megabytes: number, accuracy: number, speed: number): ListeningModel {
  const files = { encoder: `${size}-encoder.int8.onnx`, decoder: `${size}-decoder.int8.onnx`, tokens: `${size}-tokens.txt` }
  return {
    id: `whisper-${size}`,
    name,
    megabytes,
    languages: 'world',
    accuracy,
    speed,
    repository: `csukuangfj/sherpa-onnx-whisper-${size}`,
    files,
  }
}

// Of each list the first one is used until somebody chooses.

export const listeningModels: readonly [ListeningModel, ...ListeningModel[]] = [
  whisper('base', 'Whisper Base', 160, 3, 4),
  {
    id: 'parakeet-v3',
    name: 'Parakeet',
    megabytes: 670,
    languages: 'europe',
    accuracy: 5,
    speed: 4,
    repository: 'csukuangfj/sherpa-onnx-nemo-parakeet-tdt-0.6b-v3-int8',
    files: { encoder: 'encoder.int8.onnx', decoder: 'decoder.int8.onnx', joiner: 'joiner.int8.onnx', tokens: 'tokens.txt' },
  },
  whisper('small', 'Whisper Small', 375, 4, 2),
  whisper('tiny', 'Whisper Tiny', 105, 2, 5),
]

export const speakingModels: readonly [SpeakingModel, ...SpeakingModel[]] = [
  {
    id: 'kokoro',
    name: 'Kokoro',
    megabytes: 360,
    language: 'en',
    repository: 'csukuangfj/kokoro-multi-lang-v1_0',
    files: { model: 'model.onnx', voices: 'voices.bin', tokens: 'tokens.txt', lexicon: 'lexicon-us-en.txt' },
    voices: [
      { name: 'Heart', speaker: 3 },
      { name: 'Bella', speaker: 2 },
      { name: 'Sarah', speaker: 9 },
      { name: 'Michael', speaker: 16 },
      { name: 'Fenrir', speaker: 14 },
      { name: 'Puck', speaker: 18 },
    ],
  },
  {
    id: 'vits-ljs',
    name: 'Linda',
    megabytes: 115,
    language: 'en',
    voices: [{ name: 'Linda', speaker: 0 }],
    repository: 'csukuangfj/vits-ljs',
    files: { model: 'vits-ljs.onnx', tokens: 'tokens.txt', lexicon: 'lexicon.txt' },
  },
]

/** Of an id that is empty or no longer in the list, the first one. */
export function findModel<Model extends SpeechModel>(models: readonly [Model, ...Model[]], id: string): Model {
  return models.find((model) => model.id === id) ?? models[0]
}

/** GET /api/dictation/status. While something is downloaded, it is asked every few seconds. */
const modelState = z.object({
  id: z.string(),
  installed: z.boolean(),
  downloading: z.boolean(),
  /** Percent. */
  downloadProgress: z.number().optional(),
  /** A part of it is there. The next download goes on with that. */
  isBegun: z.boolean().optional(),
  /** Why the last download ended, in a sentence. */
  downloadError: z.string().optional(),
  trouble: speechTrouble.optional(),
})
export type SpeechModelState = z.output<typeof modelState>

/** `isSupported`: the engine runs on the server's machine. */
export const speechModelStatus = z.object({ isSupported: z.boolean(), models: z.array(modelState), ttsModels: z.array(modelState) })

/** POST /api/dictation/tts/speak. `voice`: its place in the model's list. The answer is a sound file. */
export const speakLocallyRequest = z.object({ text: z.string().trim().min(1).max(4_000), model: z.string(), voice: z.int().min(0) })
