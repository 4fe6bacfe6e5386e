import { voiceKeyChange, type VoiceKeyKind, voiceKeyKinds } from '../../src/contract/voice'
import { answerJson } from '../files/calls'
import { readBody } from '../http/body'
import { HttpFailure } from '../http/failure'
import type { Room } from '../services'
import { serveDictation } from './dictation-socket'
import type { Transcribe } from './running-transcript'
import { SpeechFailure, transcribe, transcriptionAddress } from './transcription-service'
import { keyFor, openVoiceKeys, type VoiceKeysFile } from './voice-keys'

/** Speech that becomes text, and the keys of the services that do it. */
export const voiceRoom: Room = ({ http, socket }, { environment, settings, log }) => {
  let opening: Promise<VoiceKeysFile> | null = null
  const openKeys = () => (opening ??= openVoiceKeys(environment.dataDirectory))

  /** The service is the one of the settings as they are now: after a change the next try goes to the new one. */
  function openService(): Transcribe {
    const text = (key: string) => String(settings.read()[key] ?? '')
    const service = { address: text('sttServerUrl'), model: text('sttModel'), language: text('sttLanguage') }
    if (!service.address.trim()) throw new SpeechFailure('No speech service is set up. Enter its address in the settings, under Voice.')
    transcriptionAddress(service.address)
    return async (samples, before, signal) => {
      return transcribe({ ...service, key: keyFor(await openKeys(), 'dictation', service.address) }, samples, before, signal)
    }
  }

  socket('/api/dictation/ws', (client) => serveDictation(client, openService, log))

  async function listKeys(): Promise<Response> {
    const { value } = await openKeys()
    return answerJson({ keys: Object.fromEntries(Object.entries(value).map(([kind, { origin }]) => [kind, origin])) })
  }

  http.get('/api/voice/keys', listKeys)

  http.put('/api/voice/keys/:kind', async ({ req }) => {
    const kind = voiceKeyKinds.find((one): one is VoiceKeyKind => one === req.param('kind'))
    if (!kind) throw new HttpFailure(404, 'There is no such key.')
    const { key, address } = await readBody(req.raw, voiceKeyChange)
    const origin = key && readOrigin(address)
    await (await openKeys()).change(({ [kind]: _replaced, ...others }) => (key && origin ? { ...others, [kind]: { key, origin } } : others))
    return listKeys()
  })
}

function readOrigin(address: string): string {
  try {
    return transcriptionAddress(address).origin
  } catch (error) {
    throw new HttpFailure(400, (error as SpeechFailure).message)
  }
}
