import { createHash, randomBytes, timingSafeEqual } from 'node:crypto'
import { isIP } from 'node:net'
import { pageAnswer } from '../../src/contract/agent-tools'
import { readBody } from '../http/body'
import { HttpFailure } from '../http/failure'
import type { Environment } from '../environment'
import type { Room } from '../services'
import { offerTools } from './offer-tools'
import { OpenCalls } from './open-calls'

const mcpPath = '/api/agent-tools/mcp'

/** The server's own tools for the agent. The caller is no user: it shows a secret that only OpenCode is told. */
export const agentToolsRoom: Room<'knowledge'> = ({ http }, services) => {
  const authorization = `Bearer ${randomBytes(32).toString('base64url')}`
  const calls = new OpenCalls(services.openCode)
  offerTools(services, ownAddress(services.environment) + mcpPath, authorization)

  http.all(mcpPath, async ({ req }) => {
    const shown = req.header('authorization') ?? ''
    if (!timingSafeEqual(digest(shown), digest(authorization))) throw new HttpFailure(401, 'This is for the agent alone.')
    // This server sends no messages of its own, and has no session to be ended.
    if (req.method !== 'POST') return new Response(null, { status: 405, headers: { allow: 'POST' } })
    const { answerMcpRequest } = await import('./mcp-request')
    return answerMcpRequest(req.raw, services, calls)
  })
}

/** Where the user's answer to a page comes in. */
export const pageAnswersRoom: Room = ({ http }, { pages }) => {
  http.post('/api/morvalen/sessions/:id/pages/:callId/answer', async (context) => {
    const answer = await readBody(context.req.raw, pageAnswer)
    const { id, callId } = context.req.param()
    if (!pages.answer(id, callId, answer)) throw new HttpFailure(409, 'This page is not waiting for an answer')
    return context.json({ ok: true })
  })
}

function digest(text: string): Buffer {
  return createHash('sha256').update(text).digest()
}

/** As a program on this machine reaches the server. */
export function ownAddress({ host, port }: Environment): string {
  const name = host === '0.0.0.0' ? '127.0.0.1' : host === '::' ? '::1' : host
  return `http://${isIP(name) === 6 ? `[${name}]` : name}:${port}`
}
