/*
 * Connects dictation, spoken texts and the keys of speech services to their routes. Dictation gets
 * a function that looks up the settings for each piece of sound and starts a piece again when they
 * change meanwhile. The three routes that speak differ only in where the sound comes from;
 * `answerSound` makes the response and turns speech failures into HTTP ones. One `LocalSpeech` and
 * one store of keys are shared by all of them. A key is stored with the origin it was entered for,
 * and only that origin is listed.
 */
import { speakLocallyRequest } from '../../src/contract/speech-models'
import { openAiAddress, sayRequest, speakRequest, voiceKeyChange, type VoiceKeyKind, voiceKeyKinds } from '../../src/contract/voice'
import { answerJson } from '../http/answer-json'
import { readBody } from '../http/body'
import { HttpFailure } from '../http/failure'
import type { Room } from '../services'
import { openWhenAsked } from '../storage/json-file'
import { serveDictation } from './dictation-socket'
import { LocalSpeech } from './local/local-speech'
import { serveModels } from './local/model-routes'
import type { Transcribe } from './running-transcript'
import { callSpeechService, serviceAddress, SpeechFailure } from './speech-service'
import { listSystemVoices, speakWithSystemVoice } from './system-voice'
import { transcribe } from './transcription-service'
import { keyFor, openVoiceKeys } from './voice-keys'

/**
 * For a request whose address is blank; the other sentence is for dictation with neither an
 * address nor a key.
 */
const nowhere = 'No speech service is set up. Enter its address in the settings, under Voice.'
const noService = 'No speech service is set up. In the settings, under Voice, enter a key of OpenAI or the address of another service.'
/**
 * Every setting that `findService` reads. One that is missing here would not interrupt a call that
 * is under way.
 */
const dictationSettings = ['sttProvider', 'sttServerUrl', 'sttModel', 'sttLocalModel', 'sttLanguage']
const defaultVoiceModel = 'tts-1'
/** Services begin to answer within seconds; engines on small machines need about as long as they speak. */
const longestSynthesis = 120_000
/**
 * In bytes; it limits what is read of a service's answer.
 */
const largestSound = 32 * 1024 * 1024

/** Speech that becomes text, texts that are spoken, and the keys of the services that do it. */
export const voiceRoom: Room = (routes, { environment, settings, log }) => {
  const { http, socket } = routes
  const localSpeech = new LocalSpeech(environment, log)
  const openKeys = openWhenAsked(() => openVoiceKeys(environment.dataDirectory))

  /** A service that follows the settings: whoever corrects the address or chooses another model while speaking need not begin again. */
  function openService(onDownload: (percent: number | null) => void): Transcribe {
    // What can't work is told at once.
    findService(onDownload)
    // Each round asks `findService` anew, so a repeated call sends the same samples with the new
    // settings.
    return async (samples, before, signal) => {
      for (;;) {
        // Made anew in each round, as a signal that has been aborted stays so.
        const change = new AbortController()
        const stopListening = settings.onChange((keys) => dictationSettings.some((key) => keys.has(key)) && change.abort())
        try {
          // The `await` matters: without it, `finally` would stop listening at once and `catch`
          // would never see the call fail.
          return await findService(onDownload)(samples, before, AbortSignal.any([signal, change.signal]))
        } catch (error) {
          // Only a change of settings leads to another round. When the caller has ended the call
          // too, the caller wins; a failure without a change goes on to the caller.
          if (signal.aborted || !change.signal.aborted) throw error
          // Clears the progress that the service given up may have reported.
          onDownload(null)
        } finally {
          // Runs before each new round as well, so that listeners don't pile up.
          stopListening()
        }
      }
    }
  }

  /** The one of the settings as they are now. */
  function findService(onDownload: (percent: number | null) => void): Transcribe {
    // Reads the settings at each call; one that is missing counts as empty.
    const text = (key: string) => String(settings.read()[key] ?? '')
    // Any other value, even none, means the models on this machine.
    if (text('sttProvider') !== 'openai-compatible') return localSpeech.listenWith(text('sttLocalModel'), text('sttLanguage'), onDownload)
    const ownAddress = text('sttServerUrl').trim()
    const service = { address: ownAddress || openAiAddress, model: text('sttModel'), language: text('sttLanguage') }
    // Called only for its exception: an address that can't work fails here, before any sound is
    // sent.
    serviceAddress(service.address, 'transcriptions')
    return async (samples, before, signal) => {
      // Looked up for each call, so a key that is entered during a dictation counts from the next
      // call on.
      const key = keyFor(await openKeys(), 'dictation', service.address)
      // Whoever has entered nothing yet has not chosen to speak to OpenAI.
      if (!ownAddress && !key) throw new SpeechFailure(noService, { code: 'speech-missing' }, true)
      return transcribe({ ...service, key }, samples, before, signal)
    }
  }

  socket('/api/dictation/ws', (client) => serveDictation(client, openService, log))

  http.post('/api/tts/speak', async ({ req }) => {
    const { text, voice, model, baseURL } = await readBody(req.raw, speakRequest)
    return answerSound(async (signal) => {
      // Three cases: no address means OpenAI and its key, a blank one is refused, and any other is
      // used with the key for compatible services. It throws in here so that `answerSound` can
      // translate the failure.
      if (baseURL?.trim() === '') throw new SpeechFailure(nowhere, { code: 'speech-missing' })
      const address = baseURL ?? openAiAddress
      const key = keyFor(await openKeys(), baseURL === undefined ? 'openai' : 'openai-compatible', address)
      // `||` and not `??`, since a blank model has to fall back too.
      const body = { input: text, voice, model: model?.trim() || defaultVoiceModel, response_format: 'mp3' }
      return callSpeechService('speech', { address, key, body, patience: longestSynthesis, largestAnswer: largestSound }, signal)
    }, req.raw.signal)
  })

  http.get('/api/tts/say/status', async () => answerJson({ voices: await listSystemVoices() }))

  http.post('/api/tts/say/speak', async ({ req }) => {
    const { text, voice } = await readBody(req.raw, sayRequest)
    return answerSound((signal) => speakWithSystemVoice(text, voice, signal), req.raw.signal)
  })

  serveModels(routes, localSpeech)

  http.post('/api/dictation/tts/speak', async ({ req }) => {
    const { text, model, voice } = await readBody(req.raw, speakLocallyRequest)
    return answerSound((signal) => localSpeech.speak(text, model, voice, signal), req.raw.signal)
  })

  // Picks the origin out of each entry; the key itself stays on the server.
  async function listKeys(): Promise<Response> {
    const { value } = await openKeys()
    return answerJson({ keys: Object.fromEntries(Object.entries(value).map(([kind, { origin }]) => [kind, origin])) })
  }

  http.get('/api/voice/keys', listKeys)

  http.put('/api/voice/keys/:kind', async ({ req }) => {
    // Compares with the known kinds, so that no other name from the path becomes an entry in the
    // store.
    const kind = voiceKeyKinds.find((one): one is VoiceKeyKind => one === req.param('kind'))
    if (!kind) throw new HttpFailure(404, 'There is no such key.')
    const { key, address } = await readBody(req.raw, voiceKeyChange)
    // No request could carry it.
    if (key && !/^[!-~]+$/.test(key))
      throw new HttpFailure(400, 'This is not a key: there are blanks or unusual letters in it. Copy it once more.', {
        code: 'key-unusable',
      })
    // Without a key the address isn't looked at, so a key can be removed whatever the address
    // says.
    const origin = key && readOrigin(address)
    // Takes the old entry out first and puts one in only if there is a new key; an empty key thus
    // deletes.
    await (await openKeys()).change(({ [kind]: _replaced, ...others }) => (key && origin ? { ...others, [kind]: { key, origin } } : others))
    return listKeys()
  })
}

/**
 * Tells WAV by its first four bytes, "RIFF"; anything else, even an empty sound, is called MPEG. A
 * lasting failure becomes 422, one that may pass 502, and errors of other kinds go on unchanged.
 */
async function answerSound(speak: (signal: AbortSignal) => Promise<Buffer>, signal: AbortSignal): Promise<Response> {
  try {
    const sound = await speak(signal)
    // Not every service keeps to the form that it is asked for.
    const type = sound.toString('latin1', 0, 4) === 'RIFF' ? 'audio/wav' : 'audio/mpeg'
    return new Response(new Uint8Array(sound), { headers: { 'content-type': type, 'cache-control': 'no-store' } })
  } catch (error) {
    // The window asks again unless the request itself is at fault.
    throw error instanceof SpeechFailure ? new HttpFailure(error.isLasting ? 422 : 502, error.message, error.trouble) : error
  }
}

/**
 * Checks the address by the same rules as a call does. Which call is named makes no difference, as
 * an origin has no path.
 */
function readOrigin(address: string): string {
  try {
    return serviceAddress(address, 'speech').origin
  } catch (error) {
    // The cast relies on `serviceAddress` throwing nothing but a SpeechFailure.
    const { message, trouble } = error as SpeechFailure
    throw new HttpFailure(400, message, trouble)
  }
}
