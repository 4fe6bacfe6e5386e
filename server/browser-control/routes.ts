import { browserClaim, browserClaimAnswer, browserResult, devServerList } from '../../src/contract/browser-control'
import { answerJson } from '../http/answer-json'
import { readBody } from '../http/body'
import { HttpFailure } from '../http/failure'
import type { Room } from '../services'
import { createDevServerSearch } from './dev-servers'
import { enterPortTunnel } from './port-tunnel'

export const browserControlRoom: Room = (routes, services) => {
  const { http } = routes
  const { browser, environment, openCode } = services
  enterPortTunnel(routes, services)
  http.post('/api/browser-control/claim', async ({ req }) => {
    const { requestId } = await readBody(req.raw, browserClaim)
    return answerJson(browserClaimAnswer.parse({ granted: browser.claim(requestId) }))
  })
  http.post('/api/browser-control/result', async ({ req }) => {
    const { requestId, ...outcome } = await readBody(req.raw, browserResult)
    if (!browser.answer(requestId, outcome)) throw new HttpFailure(409, 'Nobody waits for this answer any more')
    return new Response(null, { status: 204 })
  })

  const search = createDevServerSearch(() => [environment.port, openCode.state().port])
  http.get('/api/dev-servers', async () => {
    const servers = await search()
    if (!servers) throw new HttpFailure(501, 'This machine does not tell which programs listen')
    return answerJson(devServerList.parse({ servers }))
  })
}
