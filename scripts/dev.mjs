import './end-with-starter.mjs'
import './node-version.mjs'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { installMissing } from './install.mjs'
import { fail, root } from './run.mjs'

// Vite answers at the one address, with pages that change as their sources do. What belongs to the server it passes on
// to a server of its own port, which starts again whenever one of its sources changes.

await installMissing()
const { createLogger, createServer: createPageServer } = await import('vite')

const port = Number(process.env.PORT || 4780)
const host = process.env.HOST || '127.0.0.1'
// Whoever comes by way of Vite looks to the server as if they were at this machine.
if (!/^(localhost|127\.|::1$)/.test(host) && !process.env.MORVALEN_UI_PASSWORD)
  fail('HOST lets other machines in. Set a password with MORVALEN_UI_PASSWORD first.')
const serverPort = await findFreePort()
const target = `http://127.0.0.1:${serverPort}`

// Calls fail while the server starts again. That is no news.
const customLogger = createLogger()
const tellError = customLogger.error
customLogger.error = (message, options) => {
  if (!/proxy (socket )?error/.test(message)) tellError(message, options)
}

const pages = await createPageServer({
  root,
  clearScreen: false,
  customLogger,
  server: {
    port,
    host,
    strictPort: true,
    // As in server/pages/content-policy.ts.
    headers: { 'origin-agent-cluster': '?1' },
    watch: { ignored: ['**/dist/**', '**/test-results/**'] },
    proxy: { '^/(api|auth|health|npm|spaces|logos|relay)(/|\\?|$)': { target, ws: true, configure: answerWhileAway } },
  },
})
// As in server/http/listener.ts. Vite has no option for it.
Object.assign(pages.httpServer, { maxHeaderSize: 256 * 1024 })
await pages.listen().catch((error) => fail(`The pages can't be served on port ${port}: ${error.message}`))

const tsx = join(root, 'node_modules', 'tsx', 'dist', 'cli.mjs')
const env = { ...process.env, PORT: String(serverPort), HOST: '127.0.0.1' }
const server = spawn(process.execPath, [tsx, 'watch', '--clear-screen=false', 'server/main.ts'], { cwd: root, env, stdio: 'inherit' })
console.log(`\n  http://localhost:${port}\n`)

process.on('exit', () => server.kill())
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => process.exit())

/** While the server starts again, callers hear that it is not ready instead of a page. */
function answerWhileAway(proxy) {
  proxy.on('error', (_error, _request, response) => {
    if ('headersSent' in response && !response.headersSent) {
      response.writeHead(503, { 'content-type': 'application/json' })
      response.end(JSON.stringify({ error: 'The server is starting.' }))
    }
  })
}

async function findFreePort() {
  const probe = createServer().listen(0, '127.0.0.1')
  await once(probe, 'listening')
  const { port: free } = probe.address()
  probe.close()
  return free
}
