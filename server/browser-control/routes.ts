/*
 * Sets up the port tunnel and the HTTP routes through which windows claim and answer browser
 * requests, list development servers and ask whether a page is held. Bodies are read against the
 * shared contract, and answers that carry data are parsed with it before they leave. Searches for
 * servers are split by place: one for this machine, and one for each isolated space, made when it
 * is first asked for.
 */
import { browserClaim, browserClaimAnswer, browserResult, devServerList, heldPage, pageAddress } from '../../src/contract/browser-control'
import { spaceIdOfDirectory } from '../../src/contract/space-folders'
import { answerJson } from '../http/answer-json'
import { readBody } from '../http/body'
import { requestDirectory } from '../http/directory'
import { HttpFailure } from '../http/failure'
import type { Room } from '../services'
import { answersOn, createDevServerSearch } from './dev-servers'
import { isPageHeld } from './held-page'
import { enterPortTunnel } from './port-tunnel'
import { findServingFolders } from './serving-folders'

export const browserControlRoom: Room = (routes, services) => {
  const { http } = routes
  const { browser, environment, openCode, spaces } = services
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

  // The ports to leave out come from a function, so OpenCode's port is read when the search asks
  // and not once at the start.
  const search = createDevServerSearch(() => [environment.port, openCode.state().port], { findFolders: findServingFolders })
  const searches = new Map<string, typeof search>()
  const searchIn = (spaceId: string) => {
    const known =
      searches.get(spaceId) ??
      createDevServerSearch(() => [], {
        listPorts: () => spaces.listPorts(spaceId),
        // A port that can't be connected to counts as one that doesn't answer, so it doesn't make
        // the whole search fail.
        answers: async (port) =>
          spaces.connect(spaceId, port).then(
            (program) => answersOn(program, port),
            () => false,
          ),
      })
    searches.set(spaceId, known)
    return known
  }
  http.get('/api/dev-servers', async ({ req }) => {
    const spaceId = spaceIdOfDirectory(requestDirectory(req.raw))
    const servers = await (spaceId === null ? search : searchIn(spaceId))()
    // An empty list passes, since it means that nothing was found; a missing one means that the
    // ports couldn't be listed.
    if (!servers) throw new HttpFailure(501, 'This machine does not tell which programs listen')
    return answerJson(devServerList.parse({ servers }))
  })
  http.post('/api/dev-servers/held', async ({ req }) => {
    const { url } = await readBody(req.raw, pageAddress)
    return answerJson(heldPage.parse({ isHeld: await isPageHeld(url) }))
  })
}
