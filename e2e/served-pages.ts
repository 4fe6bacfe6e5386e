import { once } from 'node:events'
import { createServer, type OutgoingHttpHeaders } from 'node:http'
import type { AddressInfo } from 'node:net'
import { speakToStandIn } from '../src/entries/hosts/desktop/page-script'

/** A web server of a test's own, like the ones that users develop with. By path: what stands in the page, or where it leads on to. */
export async function servePages(pages: Record<string, string>, noteVisit = () => {}, more: OutgoingHttpHeaders = {}) {
  const server = createServer(({ url = '/', headers }, response) => {
    const { pathname } = new URL(url, 'http://localhost')
    const page = pages[pathname]
    if (page === undefined) return void response.writeHead(404).end()
    if (page.startsWith('http')) return void response.writeHead(302, { location: page }).end()
    // Servers of the application look who answers on the machine.
    if (headers['sec-fetch-dest'] === 'iframe') noteVisit()
    response.writeHead(200, { 'content-type': 'text/html; charset=utf-8', ...more })
    response.end(`<!doctype html><html lang="en"><meta charset="utf-8"><script>(${speakToStandIn})()</script>${page}</html>`)
  })
  server.listen(0, 'localhost')
  await once(server, 'listening')
  return {
    address: `http://localhost:${(server.address() as AddressInfo).port}`,
    stop: () => {
      server.closeAllConnections()
      server.close()
    },
  }
}
