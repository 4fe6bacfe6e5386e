/*
 * Runs an HTTP server on a free local port that plays both code hosts for tests and tells them
 * apart by the beginning of the path. One function receives the requests, works out the user from
 * the token, and passes each on to the git process, the large files, the scripted APIs or the
 * sign-in routes. The returned object is shared state: tests set its fields between requests, and
 * the next request obeys them. Its address is known only once the server listens, so callers must
 * await the start, and they must close it in the end.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { answerGitHub } from './test-github'
import { answerGitLab } from './test-gitlab'
import { TestHostData } from './test-host-data'

type User = { id: number; name: string }
type SignIn = { code: string; userCode: string; outcome: 'pending' | 'slow' | 'approved' | 'denied' | 'expired' }
type Answer = { status: number; body: unknown }

const users: Record<string, User> = { ada: { id: 1, name: 'Ada Quay' }, ben: { id: 2, name: 'Ben Dock' } }

/**
 * Answers as GitHub and GitLab do. The token "token-ada" is ada's. A sign-in with a code waits for somebody who opens its page and
 * chooses. Below /git lie bare repositories of a folder, for those who show such a token as their password, and their large files.
 * `data` holds the issues and pull requests.
 */
export async function startHostService(gitFolder = '') {
  const service = {
    address: '',
    /** The tokens that the host takes no more. */
    refusedTokens: new Set<string>(),
    /** Answers nothing but this status, when to come back, and a page to read. */
    trouble: null as number | null,
    picture: null as string | null,
    /** Seconds for which tokens of a sign-in with a code hold, where they end at all. */
    lifetime: null as number | null,
    signIns: [] as SignIn[],
    data: new TestHostData(),
    /** By the SHA-256 of each. */
    largeFiles: new Map<string, string>(),
    /** Does as it is told by such calls, such as "POST /repos/harbor/quay/pulls", and breaks off before it answers. */
    breaksOff: null as string | null,
    /** What was asked, with the name of whoever asked. */
    seen: [] as string[],
    async close() {
      // This alone would wait for connections that clients keep open, so those are cut next; the
      // event comes later than this call, so listening for it afterwards is in time.
      server.close()
      server.closeAllConnections()
      await once(server, 'close')
    },
  }
  // Counts the tokens given out, over all sign-ins and renewals, and so numbers them.
  let renewals = 0

  // The name is read out of the token: "token-ada" and "token-ada-3" both give "ada". Refusal
  // compares the whole token, so refusing "token-ada-1" leaves "token-ada-2" in force.
  const findUser = (token = '') => (service.refusedTokens.has(token) ? undefined : /^token-([a-z]+)/.exec(token)?.[1])

  function describeUser(username: string | undefined, isGitHub: boolean): Answer {
    const user = users[username ?? '']
    if (!user) return { status: 401, body: { message: 'Bad credentials' } }
    return { status: 200, body: { ...user, email: null, avatar_url: service.picture, [isGitHub ? 'login' : 'username']: username } }
  }

  function startSignIn(): Answer {
    // Numbers follow the length of the list, so the first sign-in is "device-1" with "CODE-0001".
    // Taking one out of the list would make a later code repeat.
    const count = service.signIns.length + 1
    const signIn: SignIn = { code: `device-${count}`, userCode: `CODE-000${count}`, outcome: 'pending' }
    service.signIns.push(signIn)
    const page = `${service.address}/device`
    const body = { device_code: signIn.code, user_code: signIn.userCode, verification_uri: page, expires_in: 900, interval: 1 }
    return { status: 200, body: { ...body, verification_uri_complete: `${page}?code=${signIn.userCode}` } }
  }

  function giveToken(form: URLSearchParams): Answer {
    const refuse = (error: string) => ({ status: 400, body: { error } })
    const signIn = service.signIns.find(({ code }) => code === form.get('device_code'))
    // Only the latest renewal token counts: once "renew-2" is given out, "renew-1" gets
    // invalid_grant.
    const isRenewal = form.get('refresh_token') === `renew-${renewals}`
    if (!signIn && !isRenewal) return refuse('invalid_grant')
    // Holds for one question: the sign-in turns back to pending, so the next poll hears
    // authorization_pending.
    if (signIn?.outcome === 'slow') {
      signIn.outcome = 'pending'
      return refuse('slow_down')
    }
    if (signIn && signIn.outcome !== 'approved') {
      return refuse({ pending: 'authorization_pending', denied: 'access_denied', expired: 'expired_token' }[signIn.outcome])
    }
    // Raised before both strings are built, so a token and its renewal share a number:
    // "token-ada-1" comes with "renew-1".
    renewals += 1
    // The lifetime is only told to the client; no clock here ends a token. A test does that by
    // adding it to `refusedTokens`.
    const ends = service.lifetime === null ? {} : { refresh_token: `renew-${renewals}`, expires_in: service.lifetime }
    return { status: 200, body: { access_token: `token-ada-${renewals}`, ...ends } }
  }

  function answerPage(url: URL, response: ServerResponse): void {
    // Without a known code in the address, the page shows the newest sign-in.
    const signIn = service.signIns.find(({ userCode }) => userCode === url.searchParams.get('code')) ?? service.signIns.at(-1)
    const outcome = url.searchParams.get('outcome')
    if (signIn && outcome) signIn.outcome = outcome as SignIn['outcome']
    const links = ['approved', 'denied', 'expired'].map((name) => `<a href="/device?code=${signIn?.userCode}&outcome=${name}">${name}</a>`)
    response.writeHead(200, { 'content-type': 'text/html' }).end(`<h1>${signIn?.userCode}</h1><p>${signIn?.outcome}</p>${links.join(' ')}`)
  }

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = new URL(request.url ?? '', service.address)
    // Comes before the token is read and the request noted, so the page needs no token, ignores
    // `trouble` and does not appear in `seen`.
    if (url.pathname === '/device') return answerPage(url, response)
    const [kind, secret = ''] = request.headers.authorization?.split(' ') ?? []
    // Git sends "name:password" in base64, and the password is the token: "x:token-ada" gives
    // "token-ada", whatever the name.
    const token = kind === 'Basic' ? Buffer.from(secret, 'base64').toString().split(':')[1] : secret
    const user = findUser(token)
    // Noted before `trouble` is looked at, so requests that fail by it are listed too.
    service.seen.push(`${request.method} ${url.pathname} ${user ?? '-'}`)
    if (service.trouble)
      return void response.writeHead(service.trouble, { 'retry-after': '60', 'content-type': 'text/html' }).end('<p>Sign in')
    // GitHub shows the way to whoever may see a picture, and its store refuses those who come with a token.
    if (url.pathname === '/github.com/user-attachments/assets/lamp') {
      return void response.writeHead(user ? 302 : 404, { location: 'https://private.githubusercontent.com/lamp.png' }).end()
    }
    if (url.pathname === '/private.githubusercontent.com/lamp.png')
      return void response.writeHead(token ? 400 : 200, { 'content-type': 'image/png' }).end('lamp')
    const isLarge = url.pathname.includes('/info/lfs/')
    // Must come before the body is read, because git gets the request as a stream. Large-file
    // requests without a user also go this way, to receive the 401 that asks for a password.
    if (url.pathname.startsWith('/git/') && !(isLarge && user)) return serveGit(request, response, url, gitFolder, user)

    const chunks: Buffer[] = []
    for await (const chunk of request) chunks.push(chunk as Buffer)
    const content = Buffer.concat(chunks).toString()
    if (isLarge) return serveLargeFiles(service.largeFiles, url, content, response)
    const isGitHub = /^\/(api\.)?github\.com\//.test(url.pathname)
    // Keeps the leading slash: "/api.github.com/repos/harbor/quay/pulls" gives
    // "/repos/harbor/quay/pulls". "/api.github.com/user" does not match and is answered further
    // down.
    const [, path] = /^\/api\.github\.com(\/(?:graphql|repos\/.*))$/.exec(url.pathname) ?? []
    // Has no leading slash: "/api/v4/projects/7/issues" gives "v4/projects/7/issues". Without the
    // "/gitlab.com" prefix the server counts as a GitLab of its own, at its own address.
    const [, gitlabHost, gitlabPath] = /^(\/gitlab\.com)?\/api\/(graphql|v4\/projects\/.+)$/.exec(url.pathname) ?? []
    if (path || gitlabPath) {
      const { method = '' } = request
      if (!user) return void response.writeHead(401).end('{}')
      const json = content ? (JSON.parse(content) as Record<string, unknown>) : {}
      const call = { method, path: path ?? gitlabPath!, query: url.searchParams, json, accept: request.headers.accept ?? '', user }
      const reply = path
        ? await answerGitHub(service.data, call)
        : await answerGitLab(service.data, gitlabHost ? 'https://gitlab.com' : service.address, call)
      // The change is already in `data` here, so the client can't tell whether it happened.
      // `breaksOff` stays set until a test clears it.
      if (service.breaksOff === `${method} ${call.path}`) return void response.destroy()
      const isText = typeof reply.body === 'string'
      return void response
        .writeHead(reply.status, { 'content-type': isText ? 'text/plain' : 'application/json', ...reply.headers })
        .end(isText ? reply.body : JSON.stringify(reply.body))
    }
    const form = new URLSearchParams(content)
    const { status, body } = url.pathname.endsWith('/user')
      ? describeUser(user, isGitHub)
      : /\/(device\/code|authorize_device)$/.test(url.pathname)
        ? startSignIn()
        : /\/oauth\/(access_)?token$/.test(url.pathname)
          ? giveToken(form)
          : { status: 404, body: { message: 'Not Found' } }
    // GitHub calls a refusal of a token a success.
    const isRefusal = isGitHub && status === 400
    response.writeHead(isRefusal ? 200 : status, { 'content-type': 'application/json' }).end(JSON.stringify(body))
  }

  const server = createServer((request, response) => {
    // Without this a failure, such as a body that isn't JSON, would be an unhandled rejection and
    // leave the client waiting.
    answer(request, response).catch((error: unknown) => response.writeHead(500).end(String(error)))
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  service.address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return service
}

function serveLargeFiles(files: Map<string, string>, { href, pathname }: URL, content: string, response: ServerResponse): void {
  if (!pathname.endsWith('/objects/batch')) return void response.end(files.get(pathname.split('/').at(-1)!))
  const { objects } = JSON.parse(content) as { objects: { oid: string; size: number }[] }
  // Each download link is the batch address with the object's id in place of "batch", so it comes
  // back to this function and needs the token again.
  const found = objects.map((object) => ({ ...object, actions: { download: { href: href.replace('batch', object.oid) } } }))
  response.writeHead(200, { 'content-type': 'application/vnd.git-lfs+json' }).end(JSON.stringify({ transfer: 'basic', objects: found }))
}

function serveGit(
  request: IncomingMessage,
  response: ServerResponse,
  { pathname, search }: URL,
  folder: string,
  user: string | undefined,
): void {
  if (!user) return void response.writeHead(401, { 'www-authenticate': 'Basic realm="git"' }).end()
  // This is a CGI program: it takes the request from these variables and its input, and writes
  // headers, a blank line and the body. With `REMOTE_USER` set it also accepts pushes.
  const backend = spawn('git', ['http-backend'], {
    env: {
      PATH: process.env.PATH,
      GIT_PROJECT_ROOT: folder,
      GIT_HTTP_EXPORT_ALL: '1',
      PATH_INFO: pathname.slice('/git'.length),
      REMOTE_USER: user,
      REQUEST_METHOD: request.method,
      QUERY_STRING: search.slice(1),
      CONTENT_TYPE: request.headers['content-type'],
      HTTP_CONTENT_ENCODING: request.headers['content-encoding'],
      GIT_PROTOCOL: request.headers['git-protocol'] as string | undefined,
    },
  })
  request.pipe(backend.stdin)
  let head = Buffer.alloc(0)
  backend.stdout.on('data', (chunk: Buffer) => {
    // Once the head is sent, output passes straight through. Until then chunks are collected,
    // since the blank line may be split between two.
    if (response.headersSent) return void response.write(chunk)
    head = Buffer.concat([head, chunk])
    const end = head.indexOf('\r\n\r\n')
    if (end < 0) return
    const lines = head
      .subarray(0, end)
      .toString()
      .split('\r\n')
      .map((line) => line.split(': ') as [string, string])
    // CGI gives the status as a header, such as "404 Not Found", and leaves it out on success; it
    // must not go on to the client as a header.
    const { Status: status = '200', ...headers } = Object.fromEntries(lines)
    response.writeHead(Number.parseInt(status, 10), headers)
    // What follows the four bytes of the blank line is already body.
    response.write(head.subarray(end + 4))
  })
  // Unlike "exit", this event waits until the output has ended, so the last chunks aren't lost.
  backend.on('close', () => response.end())
}
