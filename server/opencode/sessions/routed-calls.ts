import type { SessionInboxInfo, SessionInfo } from '@opencode/client'
import { z } from 'zod'
import { isAutoModel } from '../../../src/contract/auto-model'
import { readBody } from '../../http/body'
import { HttpFailure } from '../../http/failure'
import type { Routes, Services } from '../../services'
import { readIfKnown, sessionPath } from '../ask-opencode'
import type { Proxy } from '../proxy'
import { assertReceiver, MissingAgentError, MissingProviderError } from './receivers'
import { leaveFilesOutOfInbox } from './sent-files'
import { changeAnswer } from './session-calls'

const modelSwitch = z.looseObject({ model: z.looseObject({ providerID: z.string(), id: z.string() }) })
const prompt = z.looseObject({ text: z.string() })
const command = z.looseObject({ name: z.string(), text: z.string() })

/** OpenCode knows no automatic model: the choice of it stays here, and each prompt gets a real one before it goes on. */
export function enterRoutedCalls({ http }: Routes, { openCode, routing }: Services, proxy: Proxy): void {
  http.post('/api/session/:id/model', async ({ req }) => {
    const id = req.param('id')
    const body = await readBody(req.raw, modelSwitch)
    const isAuto = isAutoModel(body.model.providerID, body.model.id)
    // For the automatic model OpenCode only says whether there is such a session.
    const answer = await (isAuto ? openCode.request(sessionPath(id)) : proxy.passOn(req.raw, JSON.stringify(body)))
    if (!answer.ok) return answer
    await answer.body?.cancel()
    await routing.setRouted(id, isAuto)
    return new Response(null, { status: 204 })
  })

  http.post('/api/session/:id/agent', async ({ req }) => {
    const answer = await proxy.passOn(req.raw)
    if (answer.ok) await routing.noteAgent(req.param('id'))
    return answer
  })

  /** A window, or a review that goes on by itself, may not know yet that a provider was disconnected or an agent deleted. */
  async function assertPresent(id: string): Promise<void> {
    try {
      const session = await readIfKnown<SessionInfo>(openCode, sessionPath(id))
      if (session) await assertReceiver(openCode, session)
    } catch (error) {
      if (error instanceof MissingProviderError || error instanceof MissingAgentError) throw error
      // An OpenCode that is only slow to list them gets the prompt all the same, unless keys are lost there every day.
      if (openCode.spaceOf(id) === null) return
      if ((error as Error).name !== 'TimeoutError') throw error
      throw new HttpFailure(504, 'OpenCode takes too long to answer.', { code: 'opencode-slow' })
    }
  }

  /** Whoever has just sent a photo must not wait until it is back. */
  async function send(request: Request, body?: string): Promise<Response> {
    return changeAnswer(await proxy.passOn(request, body), (answer: { data?: SessionInboxInfo }) => {
      return { ...answer, data: answer.data && leaveFilesOutOfInbox(answer.data) }
    })
  }

  function routeBefore<Body>(call: string, schema: z.ZodType<Body>, textOf: (body: Body) => string): void {
    http.post(`/api/session/:id/${call}`, async ({ req }) => {
      const id = req.param('id')!
      if (!routing.isRouted(id)) {
        // Only the model was chosen since the last prompt, whose agent may have been lent.
        await routing.returnAgent(id)
        await assertPresent(id)
        return send(req.raw)
      }
      const body = await readBody(req.raw, schema)
      await routing.routePrompt(id, textOf(body))
      return send(req.raw, JSON.stringify(body))
    })
  }
  routeBefore('prompt', prompt, ({ text }) => text)
  routeBefore('command', command, ({ name, text }) => `/${name} ${text}`)

  // It sends the whole conversation.
  http.post('/api/session/:id/compact', async ({ req }) => {
    await assertPresent(req.param('id'))
    return proxy.passOn(req.raw)
  })
}
