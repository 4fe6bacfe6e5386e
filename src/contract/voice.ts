import { z } from 'zod'
import { speechRate } from './speech-format'
import { speechTrouble } from './speech-trouble'

// Speech becomes text while it is spoken: the frames of /api/dictation/ws, each one JSON object. A socket carries several
// recordings at once, told apart by `dictationId`.

const dictationId = z.string().min(1).max(100)
const count = z.int().min(0)

export const dictationRequest = z.discriminatedUnion('type', [
  z.object({
    type: z.literal('start'),
    dictationId,
    format: z.object({ encoding: z.literal('pcm_s16le'), sampleRate: z.literal(speechRate), channels: z.literal(1) }),
  }),
  /** `seq` goes up from 0 without gaps. `audio`: little-endian samples in base64. */
  z.object({ type: z.literal('chunk'), dictationId, seq: count, audio: z.string() }),
  /** `finalSeq`: the last chunk's number. */
  z.object({ type: z.literal('finish'), dictationId, finalSeq: count }),
  z.object({ type: z.literal('cancel'), dictationId }),
])
export type DictationRequest = z.output<typeof dictationRequest>

/** After so many chunks the server says "ack" again. Without it the window knows that it speaks to nobody. */
export const chunksPerAck = 5

export const dictationAnswer = z.discriminatedUnion('type', [
  z.object({ type: z.literal('ready') }),
  z.object({ type: z.literal('ack'), dictationId }),
  /** All of the text so far. */
  z.object({ type: z.literal('partial'), dictationId, text: z.string() }),
  /** The speech service fails at the moment; null: it works again. The recording goes on. */
  z.object({ type: z.literal('trouble'), dictationId, error: z.string().nullable(), trouble: speechTrouble.optional() }),
  /** The speech model is being fetched, so far in percent; null: that is over. The words come after it. */
  z.object({ type: z.literal('download'), dictationId, percent: z.number().nullable() }),
  /** Repeated while the server is at work: the next answer comes within this time. */
  z.object({ type: z.literal('finish_accepted'), dictationId, timeoutMs: z.number() }),
  z.object({ type: z.literal('final'), dictationId, text: z.string() }),
  z.object({ type: z.literal('error'), dictationId, error: z.string(), trouble: speechTrouble.optional() }),
])
export type DictationAnswer = z.output<typeof dictationAnswer>

// ---- /api/voice/keys

export const voiceKeyKinds = ['dictation', 'openai', 'openai-compatible'] as const
export type VoiceKeyKind = (typeof voiceKeyKinds)[number]

/** PUT /{kind}. The key goes to the origin of this address only. Null removes it. */
export const voiceKeyChange = z.object({ key: z.string().trim().min(1).nullable(), address: z.string() })

/** For each kind the origin that its key is for. No key is ever answered. */
export const voiceKeys = z.object({ keys: z.partialRecord(z.enum(voiceKeyKinds), z.string()) })

/** Where voices speak with the key "openai". */
export const openAiAddress = 'https://api.openai.com/v1'

// ---- reading aloud: the answers are sound files, or `{ error }`

/** What services take at once. */
export const longestSpokenText = 4_000
const spokenText = z.string().trim().min(1).max(longestSpokenText)

/** POST /api/tts/speak. Without `baseURL` OpenAI speaks. */
export const speakRequest = z.object({ text: spokenText, voice: z.string(), model: z.string().optional(), baseURL: z.string().optional() })

/** POST /api/tts/say/speak: a voice of the server's machine. */
export const sayRequest = z.object({ text: spokenText, voice: z.string().regex(/^(?!-)[^/\\\p{Cc}]{1,200}$/u) })

/** GET /api/tts/say/status. `locale` is a language tag. */
export const sayStatus = z.object({ voices: z.array(z.object({ name: z.string(), locale: z.string() })) })
export type SystemVoice = z.output<typeof sayStatus>['voices'][number]
