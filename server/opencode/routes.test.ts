/*
 * Runs one server against a scripted OpenCode and calls it over HTTP and sockets, as a window
 * would. Most tests enter the answers they need by method and path, call the server, and compare
 * what came back with what OpenCode saw. Server, OpenCode and data folder are shared: before each
 * test the seen requests and the answers are emptied, but metadata kept for a session stays. The
 * last block stops OpenCode and starts it again, so what needs it ready comes before.
 */
import { once } from 'node:events'
import { mkdir, mkdtemp, readdir, readFile, rm } from 'node:fs/promises'
import { request as sendRaw } from 'node:http'
import { connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { inspect } from 'node:util'
import { afterAll, beforeAll, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { WebSocket } from 'ws'
import { pause } from '../../src/lib/pause'
import { readEnvironment } from '../environment'
import { startServer, type RunningServer } from '../start'
import { eventually, sendJson, TestOpenCode } from './test-opencode'

const openCode = new TestOpenCode()
/**
 * Gathered over the whole run and not emptied between tests, so that the test on credentials can
 * search all that was logged until then.
 */
const logged: string[] = []
const log = {
  info: (_room: string, message: string) => void logged.push(message),
  // `inspect` also writes out an error's cause and its own fields, where a password could hide
  // that the message alone wouldn't show.
  warn: (_room: string, message: string, error?: unknown) => void logged.push(`${message} ${inspect(error)}`),
}
let server: RunningServer
let dataDirectory: string

// OpenCode starts first because its address goes into the server's environment. Port 0 lets the
// system pick a free one. Without the wait at the end, the first tests could meet a link that
// isn't ready and get a 503.
beforeAll(async () => {
  await openCode.start()
  dataDirectory = await mkdtemp(join(tmpdir(), 'morvalen-'))
  // The password becomes part of a URL, so characters such as `/` or `@` must be escaped or they
  // would end the login too early.
  const address = openCode.address.replace('//', `//opencode:${encodeURIComponent(openCode.password)}@`)
  server = await startServer(readEnvironment({ PORT: '0', MORVALEN_DATA_DIR: dataDirectory, OPENCODE_URL: address }), log)
  expect(await server.services.openCode.waitUntilReady(5_000)).toBe(true)
})
// The server goes before its data folder, which it may still be using. The retries help where a
// system holds on to files for a moment after they were closed.
afterAll(async () => {
  await server.close()
  await openCode.stop()
  await rm(dataDirectory, { recursive: true, force: true, maxRetries: 5 })
})
// Both are emptied in place and not replaced, so whoever holds the same array or object sees it
// empty too.
beforeEach(() => {
  openCode.seen.length = 0
  for (const call of Object.keys(openCode.answers)) delete openCode.answers[call]
})

const send = (path: string, init?: RequestInit) => fetch(server.address + path, init)
const sendBody = (method: string, path: string, body: unknown) => send(path, { method, body: JSON.stringify(body) })

describe('passing on', () => {
  it('hands on method, query and body, and the answer as it is', async () => {
    openCode.answer('PATCH /api/credential/a%2Fb', { _tag: 'ConflictError', message: 'Taken.' }, 409)
    // The escaped slash must arrive as `%2F`, or OpenCode would see a longer path. The token is
    // the sole part of the query that may go missing: the rest is written anew from its parameters
    // and has to come out with the same escapes.
    const address = '/api/credential/a%2Fb?location%5Bdirectory%5D=%2Fwork'
    const answer = await sendBody('PATCH', `${address}&mv_url_token=secret`, { label: 'ü' })
    expect([answer.status, await answer.json()]).toEqual([409, { _tag: 'ConflictError', message: 'Taken.' }])
    expect(openCode.seen).toMatchObject([{ method: 'PATCH', url: address, body: '{"label":"ü"}' }])
  })

  // The session asks for `house` while the list of models knows just `mill`, so both calls must
  // end in a 409 before anything is posted.
  it('lets no prompt of a space go to another provider while its own lacks its key', async () => {
    const models = [{ providerID: 'mill' }]
    const session = { model: { providerID: 'house', id: 'large' }, location: { directory: '/spaces/s-abcdefghijkl' } }
    const sent: string[] = []
    // The link itself is replaced here, so these calls don't get as far as the scripted OpenCode.
    // It answers the list of models for `/api/model` and the session for any other path.
    const spies = [
      vi.spyOn(server.services.openCode, 'spaceOf').mockReturnValue('s-abcdefghijkl'),
      vi.spyOn(server.services.openCode, 'request').mockImplementation(async (path, { method } = {}) => {
        // Reading the session or the models is allowed before a refusal, so just the POST calls
        // are noted.
        if (method === 'POST') sent.push(path)
        return Response.json({ data: path === '/api/model' ? models : session })
      }),
    ]
    // Registered before the first expectation, so that the link is restored even if one fails.
    // Otherwise later tests would talk to these mocks.
    onTestFinished(() => spies.forEach((spy) => spy.mockRestore()))
    const calls = ['/api/session/ses_1/prompt', '/api/session/ses_1/command']
    for (const call of calls) {
      const refusal = await sendBody('POST', call, { text: 'Trim the lamp' })
      expect([refusal.status, await refusal.json()]).toEqual([409, expect.objectContaining({ code: 'provider-needs-key' })])
    }
    expect(sent).toEqual([])
    // The mock answers with this same array, so the added model counts from the next call on, and
    // the same two prompts now pass.
    models.push({ providerID: 'house' })
    for (const call of calls) expect((await sendBody('POST', call, { text: 'Trim the lamp' })).status).toBe(200)
    expect(sent).toEqual(calls)
  })

  it('tells the windows of a folder that OpenCode has dropped', async () => {
    // Without an implementation of its own the spy just listens, and the event is still published.
    const publish = vi.spyOn(server.services.stream, 'publish')
    openCode.answer('DELETE /api/debug/location', null, 204)
    expect((await send('/api/debug/location?location%5Bdirectory%5D=%2Fwork', { method: 'DELETE' })).status).toBe(204)
    expect(publish).toHaveBeenCalledWith({ type: 'location.shutdown', properties: {} }, '/work')
  })

  it('streams answers that are no JSON, and stops OpenCode when the reader goes', async () => {
    const before = openCode.abandoned
    // This answer is begun but not ended, so nothing but the reader's leaving can close it.
    openCode.answers['GET /api/experimental/session/ses_1/log'] = (_request, response) => {
      response.writeHead(200, { 'content-type': 'text/event-stream' }).write('data: 1\n\n')
    }
    const reader = new AbortController()
    const answer = await send('/api/experimental/session/ses_1/log', { signal: reader.signal })
    // The first piece arrives while the answer is still open, which shows that the server doesn't
    // collect an answer before handing it on.
    expect(new TextDecoder().decode((await answer.body!.getReader().read()).value)).toBe('data: 1\n\n')
    reader.abort()
    // The counter isn't reset between tests, hence the comparison with its value from before.
    await eventually(() => openCode.abandoned).toBe(before + 1)
  })

  it('gives up a call for which nobody waits any more', async () => {
    const before = openCode.abandoned
    // A handler that does nothing leaves the call hanging without even a status.
    openCode.answers['POST /api/experimental/session/ses_1/wait'] = () => {}
    const caller = new AbortController()
    // The rejection is caught right here, since the abort comes before anything awaits this
    // promise.
    const answer = send('/api/experimental/session/ses_1/wait', { method: 'POST', signal: caller.signal }).catch(
      (error: Error) => error.name,
    )
    // Aborting earlier could end the call before it reached OpenCode, and then there would be
    // nothing for OpenCode to see abandoned.
    await eventually(() => openCode.seen.length).toBe(1)
    caller.abort()
    expect(await answer).toBe('AbortError')
    await eventually(() => openCode.abandoned).toBe(before + 1)
  })

  it('never lets half a body reach OpenCode', async () => {
    const { port } = new URL(server.address)
    const caller = connect(Number(port), '127.0.0.1')
    // The header promises 100 bytes but 15 follow, so the server is still waiting for the rest
    // when the connection breaks. A plain socket is used because `fetch` works out the length by
    // itself.
    caller.write(
      `POST /api/session/ses_1/prompt HTTP/1.1\r\nHost: localhost:${port}\r\nx-morvalen-window: 1\r\nContent-Length: 100\r\n\r\n{"text":"delete`,
    )
    await pause(50)
    caller.destroy()
    await once(caller, 'close')
    // A later call that has gone all the way and back gives a wrongly passed on prompt time to
    // show up among the seen requests.
    expect((await send('/api/other')).status).toBe(404)
    expect(openCode.seen.map(({ method }) => method)).not.toContain('POST')
  })

  // Each row gives query, header and encoding, then the folder that OpenCode must be told. `/a
  // 100% b` isn't valid escaping and is taken as it stands. `%2Fa%2520b` is decoded once, to
  // `/a%20b`; a second time would make it `/a b`, another folder. The query wins over the header.
  // With neither, `/api/model` gets the server's current folder.
  it.each([
    ['raw', '', '/a 100% b', null, '/a 100% b'],
    ['encoded by the application', '', '%2Fpr%C3%A4zise', 'uri', '/präzise'],
    ['encoded by the OpenCode client', '', '%2Fa%2520b', null, '/a%20b'],
    ['in the query', '?directory=%2Fquery', '/header', null, '/query'],
    ['not at all', '', null, null, process.cwd()],
  ])('names the directory that came %s', async (_form, query, header, encoding, directory) => {
    const headers = new Headers()
    if (header) headers.set('x-opencode-directory', header)
    if (encoding) headers.set('x-opencode-directory-encoding', encoding)
    await send(`/api/model${query}`, { headers })
    const [seen] = openCode.seen
    // The folder travels escaped in the header, as header values can't hold every character, and
    // once more in the query. Both must name the same one.
    expect(decodeURIComponent(String(seen?.headers['x-opencode-directory']))).toBe(directory)
    expect(new URL(seen!.url, openCode.address).searchParams.get('location[directory]')).toBe(directory)
    expect(openCode.seen[0]?.headers).not.toHaveProperty('x-opencode-directory-encoding')
  })

  it('answers JSON where neither knows the path', async () => {
    for (const path of ['/api/nowhere', '/api/morvalen/nowhere']) {
      const answer = await send(path)
      expect([answer.status, await answer.json()]).toEqual([404, { error: 'There is nothing at this address.' }])
    }
  })

  it('keeps credentials apart: the window never sees those of OpenCode, nor OpenCode those of the window', async () => {
    openCode.answers['GET /api/mcp'] = (_request, response) => {
      response.setHeader('set-cookie', 'a=b').setHeader('access-control-allow-origin', '*')
      sendJson(response, [])
    }
    // This refusal concerns the server's login at OpenCode, not the window's. Handed on as it is,
    // it would make a browser ask its user for a password, so the window gets a 503 without the
    // challenge.
    openCode.answers['GET /api/skill'] = (_request, response) => void response.writeHead(401, { 'www-authenticate': 'Basic' }).end()
    const headers = {
      cookie: 'morvalen_session=1',
      'x-morvalen-window': '4',
      'x-tunnel-secret': '2',
      referer: 'http://localhost/?mv_url_token=3',
    }
    const [answer] = await once(sendRaw(`${server.address}/api/mcp`, { headers }).end(), 'response')
    for (const name of ['set-cookie', 'access-control-allow-origin']) expect(answer.headers).not.toHaveProperty(name)
    // None of these four is in the list of headers that are passed on. The referer counts too,
    // since it may carry the token in its address.
    for (const name of Object.keys(headers)) expect(openCode.seen[0]?.headers).not.toHaveProperty(name)

    const refused = await send('/api/skill')
    expect([refused.status, refused.headers.has('www-authenticate')]).toEqual([503, false])
    const described = ['/health', '/api/opencode/compatibility', '/api/info'].map(async (path) => (await send(path)).text())
    const shown = [...(await Promise.all(described)), ...logged, await refused.text()].join('\n')
    // The password in the three forms it takes on the way: plain, escaped as in the configured
    // URL, and encoded as in the Basic header.
    const secrets = [openCode.password, encodeURIComponent(openCode.password), btoa(`opencode:${openCode.password}`)]
    for (const secret of secrets) expect(shown).not.toContain(secret)
  })
})

describe('what the server adds', () => {
  // OpenCode's records carry no metadata and just a project's id, so whatever a test finds beyond
  // that was added by the server.
  const record = (id: string) => ({ id, projectID: 'prj_1', location: { directory: '/work' }, time: { created: 1, updated: 1 } })
  const projects = () => {
    openCode.answer('GET /api/project', [{ id: 'prj_1', canonical: '/code/app' }])
  }

  it('keeps the metadata of a new session, and gives a copy to its forks', async () => {
    projects()
    openCode.answer('POST /api/session', { data: record('ses_new') })
    openCode.answer('POST /api/session/ses_new/fork', { data: record('ses_fork') })
    openCode.answers['GET /api/session'] = (_request, response) => {
      sendJson(response, { data: [record('ses_new'), record('ses_fork'), record('ses_other')], cursor: { next: 'more' } })
    }
    const metadata = { morvalen: { kind: 'review' } }
    const project = { id: 'prj_1', worktree: '/code/app' }
    const created = await (await sendBody('POST', '/api/session', { title: 'New', metadata })).json()
    expect(created.data).toMatchObject({ id: 'ses_new', metadata, project })
    // The metadata is taken out of the body before it goes on; the title alone reaches OpenCode.
    expect(openCode.seen.find(({ url }) => url === '/api/session')?.body).toBe('{"title":"New"}')

    const forked = await (await sendBody('POST', '/api/session/ses_new/fork', { before: 'msg_1' })).json()
    expect(forked.data).toMatchObject({ id: 'ses_fork', metadata, project })
    // Changing the fork afterwards shows that it got a copy: in the list below `ses_new` still
    // says `review`. `ses_other` was given nothing and gets an empty object.
    await server.services.sessions.patchMetadata('ses_fork', { morvalen: { kind: 'btw' } })

    const page = await (await send('/api/session?limit=500')).json()
    expect(page.cursor).toEqual({ next: 'more' })
    expect(page.data.map((session: { metadata: object }) => session.metadata)).toEqual([metadata, { morvalen: { kind: 'btw' } }, {}])
  })

  // An answer is entered for the fork but for no question about `msg_0`. The fork must succeed all
  // the same: it loses the list of pinned messages and keeps the rest of the metadata.
  it('forks a session also when OpenCode cannot say what became of its pinned messages', async () => {
    projects()
    openCode.answer('POST /api/session/ses_pins/fork', { data: record('ses_copy') })
    const pins = [{ id: 'msg_0', createdAt: 1, role: 'user' }]
    await server.services.sessions.patchMetadata('ses_pins', { morvalen: { pinned: true, context_obligatory_messages: pins } })
    const { data } = await (await sendBody('POST', '/api/session/ses_pins/fork', {})).json()
    expect(data.metadata).toEqual({ morvalen: { pinned: true } })
  })

  it('makes no session whose metadata it cannot keep', async () => {
    openCode.answer('POST /api/session', { data: record('ses_bad') })
    openCode.answer('DELETE /api/session/ses_bad', null, 204)
    // The refusal comes when OpenCode has already made the session, as its id is known from that
    // answer alone. So the last request seen must be the one that deletes it again, or a session
    // without its metadata would stay behind.
    const answer = await send('/api/session', { method: 'POST', body: '{"metadata":{"constructor":1}}' })
    expect(answer.status).toBe(400)
    expect(openCode.seen.at(-1)).toMatchObject({ method: 'DELETE', url: '/api/session/ses_bad' })
  })

  it('forgets a deleted session, also one that OpenCode no longer knew', async () => {
    // With 404 OpenCode has already lost the session, but the server's metadata must go as well.
    // The window still gets OpenCode's own status.
    for (const status of [204, 404]) {
      await server.services.sessions.patchMetadata('ses_gone', { a: 1 })
      openCode.answer('DELETE /api/session/ses_gone', {}, status)
      expect((await send('/api/session/ses_gone', { method: 'DELETE' })).status).toBe(status)
      expect(server.services.sessions.metadata('ses_gone')).toEqual({})
    }
  })

  it('lists what still waits for the agent behind the newest messages, and nothing twice', async () => {
    const waiting = (id: string) => ({
      id,
      sessionID: 'ses_1',
      time: { created: 2 },
      type: 'user',
      payload: { text: id },
      delivery: 'queue',
    })
    // The inbox lists the oldest first, message pages the newest. So 2, 3, 4 are turned round and
    // put before 2, 1. `msg_2` is in both, as when the agent takes it up between the two reads,
    // and must appear once: 4, 3, 2, 1.
    openCode.answer('GET /api/session/ses_1/inbox', { data: [waiting('msg_2'), waiting('msg_3'), waiting('msg_4')] })
    openCode.answer('GET /api/session/ses_1/message', {
      data: [
        { id: 'msg_2', type: 'user' },
        { id: 'msg_1', type: 'user' },
      ],
      cursor: {},
    })
    const list = async (query: string) => {
      const { data } = await (await send(`/api/session/ses_1/message${query}`)).json()
      return data.map(({ id }: { id: string }) => id)
    }
    expect(await list('?limit=5')).toEqual(['msg_4', 'msg_3', 'msg_2', 'msg_1'])
    // An older page, asked for by its cursor, gets nothing from the inbox: what still waits is
    // newer than all of it.
    expect(await list('?cursor=older')).toEqual(['msg_2', 'msg_1'])
  })

  it('leaves long outputs out of message pages when asked to', async () => {
    const call = (name: string, status: string, content?: object[]) => {
      return { type: 'tool', id: name, name, state: { status, input: {}, metadata: { exit: 0 }, content } }
    }
    const text = (length: number) => ({ type: 'text', text: 'x'.repeat(length) })
    const content = [
      { type: 'text', text: 'Done.' },
      call('shell', 'completed', [text(10), { type: 'file', uri: 'data:' }, text(5)]),
      call('grep', 'error', [text(3)]),
      call('edit', 'completed', [text(7)]),
      call('read', 'running'),
    ]
    openCode.answer('GET /api/session/ses_1/message', { data: [{ type: 'assistant', id: 'msg_1', content }], cursor: {} })
    const read = async (headers: Record<string, string>) => {
      const page = await (await send('/api/session/ses_1/message', { headers })).json()
      return page.data[0].content
    }
    // Without the header the page stays whole. The round trip through JSON drops the `undefined`
    // content of the running call, just as sending it does.
    expect(await read({})).toEqual(JSON.parse(JSON.stringify(content)))
    const [, shell, grep, edit, running] = await read({ 'x-morvalen-part-shells': '1' })
    // The outputs are gone and their length is told instead: 16, one more than 10 + 5, with
    // nothing counted for the file. The single text of `grep` gives exactly 3, and a failed call
    // is shortened like a completed one.
    expect(shell.state).toEqual({ status: 'completed', input: {}, metadata: { exit: 0, morvalenOutput: { chars: 16 } } })
    expect(grep.state.metadata.morvalenOutput).toEqual({ chars: 3 })
    // `edit` keeps its output although it has ended, and a call still running has none to measure,
    // so its metadata is left as it was.
    expect([edit.state.content, running.state.metadata]).toEqual([[text(7)], { exit: 0 }])
  })
})

it('tells windows only where the long files of a prompt lie, and hands these out as they were sent', async () => {
  // As base64 this makes 133,336 characters, far above the four of `dot.png`, which is short
  // enough to stay inside its message.
  const content = Buffer.alloc(100_000, 'picture ')
  const files = [
    { name: 'photo.jpg', mime: 'image/jpeg', data: content.toString('base64'), source: { type: 'inline' } },
    { name: 'page.html', mime: 'text/html', data: content.toString('base64'), source: { type: 'inline' } },
    { name: 'dot.png', mime: 'image/png', data: 'AAAA', source: { type: 'inline' } },
  ]
  // Serves as an entry of the inbox, as the event that announces it and as the answer to the
  // prompt, so the same files are met on three different ways to a window. `msg_1` adds a message
  // that has already left the inbox.
  const waiting = {
    id: 'msg_2',
    sessionID: 'ses_1',
    type: 'user',
    payload: { text: 'Look', files },
    time: { created: 2 },
    delivery: 'steer',
  }
  openCode.answer('GET /api/session/ses_1/inbox', { data: [waiting] })
  openCode.answer('GET /api/session/ses_1/message', { data: [{ id: 'msg_1', type: 'user', text: 'Look', files }], cursor: {} })
  openCode.answer('GET /api/session/ses_1/message/msg_1', { data: { id: 'msg_1', type: 'user', text: 'Look', files } })
  openCode.answer('GET /api/session/ses_1', { data: { id: 'ses_1' } })
  openCode.answer('POST /api/session/ses_1/prompt', { data: waiting })

  const events = (await send('/api/event')).body!.pipeThrough(new TextDecoderStream()).getReader()
  // Takes the stream's opening event away, so that the next read gives the one sent below.
  await events.read()
  openCode.send('session.inbox.enqueued', { sessionID: 'ses_1', inboxID: 'msg_2', item: waiting })
  const event = JSON.parse((await events.read()).value!.replace('data: ', ''))
  await events.cancel()
  const page = await (await send('/api/session/ses_1/message', { headers: { 'x-morvalen-part-shells': '1' } })).json()
  const answer = await (await sendBody('POST', '/api/session/ses_1/prompt', { text: 'Look', files: [] })).json()
  // In order: the event, the waiting message at the head of the page, the older message behind it,
  // and the answer to the prompt.
  const told = [event.data.item.payload, page.data[0], page.data[1], answer.data.payload]
  for (const prompt of told) {
    // A long file comes with empty data and an address to fetch it from; the short one is
    // unchanged.
    expect(prompt.files).toMatchObject([{ name: 'photo.jpg', data: '' }, { name: 'page.html', data: '' }, files[2]])
    const [photo, document] = await Promise.all([send(prompt.files[0].address), send(prompt.files[1].address)])
    expect([photo.headers.get('content-type'), Buffer.from(await photo.arrayBuffer()).equals(content)]).toEqual(['image/jpeg', true])
    // It must not open as a page of this server.
    expect([document.headers.get('content-type'), document.headers.get('content-security-policy')]).toEqual([
      'application/octet-stream',
      'sandbox',
    ])
  }
  // A window that doesn't ask for the short form gets the files in full.
  const whole = await (await send('/api/session/ses_1/message')).json()
  expect(whole.data[1].files).toEqual(files)
  // The message has files 0 to 2, so 3 is the first number past the end.
  expect((await send(page.data[1].files[0].address.replace('file=0', 'file=3'))).status).toBe(404)
})

describe('what OpenCode lacks', () => {
  it('makes a folder a repository, but none outside the known ones', async () => {
    const folder = join(server.services.workspace.chatsRoot, 'new')
    await mkdir(folder, { recursive: true })
    openCode.answer('DELETE /api/debug/location', null, 204)
    const init = (directory: string) => send('/api/vcs/init', { method: 'POST', headers: { 'x-opencode-directory': directory } })
    expect((await init(folder)).status).toBe(204)
    // The name of the first branch depends on how git is set up on the machine, so just the part
    // before it is compared.
    expect(await readFile(join(folder, '.git', 'HEAD'), 'utf8')).toContain('refs/heads/')
    const outside = await mkdtemp(join(tmpdir(), 'outside-'))
    // The folder is listed after the refusal and must still be empty: a 403 that came after `.git`
    // was written would be too late.
    expect([(await init(outside)).status, await readdir(outside)]).toEqual([403, []])
    await rm(outside, { recursive: true, force: true, maxRetries: 5 })
  })
})

it('brings OpenCode’s events to the windows', async () => {
  const socket = new WebSocket(`${server.address}/api/morvalen/message-stream/ws`, { headers: { 'x-morvalen-window': '1' } })
  const frames: object[] = []
  socket.on('message', (text) => frames.push(JSON.parse(String(text))))
  // The first frame says that the window is being followed. An event sent before that could be
  // missed.
  await once(socket, 'message')
  const reader = (await send('/api/event')).body!.pipeThrough(new TextDecoderStream()).getReader()
  expect((await reader.read()).value).toContain('server.connected')
  openCode.send('session.renamed', { sessionID: 'ses_1' })
  // Arrays must also match in length, so this fails if the event comes twice or another one slips
  // in between.
  await eventually(() => frames).toMatchObject([{ type: 'ready' }, { type: 'event', payload: { type: 'session.renamed' } }])
  expect((await reader.read()).value).toContain('session.renamed')
  socket.terminate()
  await reader.cancel()
})

describe('while OpenCode is down', () => {
  it('says so at once and comes back by itself', async () => {
    await openCode.stop()
    // The server takes a moment to notice that the connection is gone, and until then calls could
    // fail in another way.
    await eventually(() => server.services.openCode.state().ready).toBe(false)
    const since = performance.now()
    const answer = await send('/api/model')
    expect(answer.status).toBe(503)
    expect(await answer.json()).toMatchObject({ _tag: 'ServiceUnavailableError', message: 'OpenCode is not running.' })
    // This is 502 because nothing is running. An OpenCode that runs but isn't ready yet would give
    // 200 with `healthy: false`.
    expect((await send('/api/opencode/health')).status).toBe(502)
    // Covers both calls above and shows that they are refused at once and don't wait for a time
    // limit.
    expect(performance.now() - since).toBeLessThan(2_000)
    // It is `external` because the server was given an address and knows of no program that it
    // started itself.
    expect(await (await send('/api/opencode/compatibility')).json()).toMatchObject({ state: 'unavailable', installation: 'external' })
    const events = (await send('/api/event')).body!.pipeThrough(new TextDecoderStream()).getReader()
    let heard = ''
    // The two events may come in one read or in several, so the text is gathered until the second
    // has been heard.
    while (!heard.includes('morvalen:opencode-away')) heard += (await events.read()).value
    expect(heard).toContain('server.connected')
    await events.cancel()

    // Not awaited yet: the call has to be waiting already while OpenCode starts, and it must
    // answer as soon as the link is ready again.
    const health = send('/api/opencode/health?wait=8000')
    await openCode.start()
    expect(await (await health).json()).toEqual({ healthy: true })
  })
})
