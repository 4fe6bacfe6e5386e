/*
 * Serves three HTTP routes for the speech models: their state, the start of a download and a
 * removal. The status route reads the store anew on each request, so a client follows a download
 * by asking again.
 */
import type { z } from 'zod'
import { listeningModels, speakingModels, type speechModelStatus } from '../../../src/contract/speech-models'
import { answerJson } from '../../http/answer-json'
import { HttpFailure } from '../../http/failure'
import type { Routes } from '../../services'
import type { LocalSpeech } from './local-speech'

export function serveModels({ http }: Routes, speech: LocalSpeech): void {
  const { models } = speech
  const find = (id: string) => {
    const model = [...listeningModels, ...speakingModels].find((one) => one.id === id)
    if (!model) throw new HttpFailure(404, 'There is no such speech model.')
    return model
  }

  http.get('/api/dictation/status', async () => {
    const status: z.output<typeof speechModelStatus> = {
      isSupported: await speech.isSupported(),
      models: listeningModels.map((model) => models.stateOf(model)),
      ttsModels: speakingModels.map((model) => models.stateOf(model)),
    }
    return answerJson(status)
  })

  http.post('/api/dictation/models/:id/download', ({ req }) => {
    // startDownload returns while the files still arrive, so 202 means only begun. A failure later
    // shows in the status as downloadError.
    models.startDownload(find(req.param('id')))
    return new Response(null, { status: 202 })
  })

  http.delete('/api/dictation/models/:id', async ({ req }) => {
    // Goes through `speech`, since the engine that uses the model must stop before its files are
    // deleted.
    await speech.remove(find(req.param('id')))
    return new Response(null, { status: 204 })
  })
}
