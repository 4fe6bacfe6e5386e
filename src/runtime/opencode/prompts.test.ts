/*
 * Sends prompts, commands and shell calls through a client to a fake server and checks what
 * arrived, and in which order. `openSession` answers the session's routes with success unless a
 * test swaps one, and `posted` reduces the recorded requests to pairs that are easy to compare.
 * The cases follow a send through model, agent, added context and prompt, with the retry after
 * refused skills and the ways in which a send stops halfway. Others check how attachments are
 * rewritten and that very long ones arrive whole.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { skillInstructionText } from '../../lib/prompt/agent-notes'
import { setRuntimeEndpoint } from '../endpoint'
import { isUnconfirmed } from './errors'
import { createFakeServer, location } from './test-server'
import { normalizeFilePart } from './prompt-files'

afterEach(() => vi.unstubAllGlobals())

/**
 * The second skill's id is the first one's name, so `Styles` could mean either. The tests expect
 * the name to win, which gives `css`.
 */
const skills = {
  location,
  data: [
    { id: 'css', name: 'Styles', location: '', content: '' },
    { id: 'Styles', name: 'Other', location: '', content: '' },
  ],
}
/**
 * The status follows from the tag: 404 when it ends in `NotFoundError`, otherwise 400. Each call
 * builds a new Response, as a body can be read just once.
 */
const refusal = (tag: string, message: string) => () =>
  Response.json({ _tag: tag, message }, { status: tag.endsWith('NotFoundError') ? 404 : 400 })

/**
 * The given answers are spread last, so they replace the default of the same route.
 */
function openSession(answers: Parameters<typeof createFakeServer>[0] = {}) {
  return createFakeServer({
    'GET /api/skill': skills,
    'POST /api/session/s/model': null,
    'POST /api/session/s/agent': null,
    'POST /api/session/s/synthetic': { data: {} },
    'POST /api/session/s/prompt': { data: {} },
    'POST /api/session/s/command': null,
    ...answers,
  })
}

/** What reached the session, in order: the last part of each path with its body. */
function posted({ sent }: ReturnType<typeof openSession>) {
  return sent.filter(({ call }) => call.startsWith('POST')).map(({ call, body }) => [call.split('/').at(-1), body])
}

test('a prompt goes out after model, agent and context, with everything that belongs to it', async () => {
  const server = openSession()
  const id = await server.client.sendMessage({
    id: 's',
    text: 'Go',
    messageId: 'msg_1',
    delivery: 'steer',
    model: { providerID: 'lab', modelID: 'large', variant: 'high' },
    agent: 'plan',
    files: [{ mime: 'application/json', filename: 'a.json', url: 'data:application/json;base64,e30=' }],
    context: [{ text: '  ' }, { id: 'msg_0', text: 'Note', metadata: { kept: 1, dropped: undefined } }],
    agentMentions: [{ name: 'explore', source: { start: 0, end: 2, value: '@e' } }, { name: '' }],
    skills: ['Styles', 'css', 'unknown'],
  })
  expect(id).toBe('msg_1')
  // `Styles` and `css` meet in one skill, while `unknown` becomes an instruction ahead of the
  // prompt. The blank note and the mention without a name are gone, and the JSON file goes out as
  // `text/plain`.
  expect(posted(server)).toEqual([
    ['model', { model: { providerID: 'lab', id: 'large', variant: 'high' } }],
    ['agent', { agent: 'plan' }],
    ['synthetic', { id: 'msg_0', text: 'Note', metadata: { kept: 1 }, delivery: 'steer', resume: false }],
    ['synthetic', { text: skillInstructionText(['unknown']), delivery: 'steer', resume: false }],
    [
      'prompt',
      {
        id: 'msg_1',
        text: 'Go',
        delivery: 'steer',
        files: [{ uri: 'data:text/plain;base64,e30=', name: 'a.json' }],
        agents: [{ name: 'explore', mention: { start: 0, end: 2, text: '@e' } }],
        skills: [{ id: 'css' }],
      },
    ],
  ])
})

test('a prompt that is refused for its skills goes out once more, with an instruction in their place', async () => {
  const prompts = [refusal('SkillNotFoundError', 'Skill not found'), () => ({ data: {} })]
  // Each request takes the next answer: refused first, then accepted.
  const server = openSession({ 'POST /api/session/s/prompt': () => prompts.shift()?.() })
  await server.client.sendMessage({ id: 's', text: 'Go', messageId: 'msg_1', skills: ['css'] })
  // The second attempt keeps the id `msg_1` and drops `skills`; the instruction is posted between
  // the two.
  expect(posted(server)).toEqual([
    ['prompt', { id: 'msg_1', text: 'Go', skills: [{ id: 'css' }] }],
    ['synthetic', { text: skillInstructionText(['css']), resume: false }],
    ['prompt', { id: 'msg_1', text: 'Go' }],
  ])
})

// A second attempt needs both the tag `SkillNotFoundError` and skills in the prompt; each row
// lacks one of them.
test.each([
  ['another refusal', refusal('InvalidRequestError', 'No such file'), ['css']],
  ['a refusal without skills', refusal('SkillNotFoundError', 'Skill not found'), []],
])('%s is not tried again', async (_, answer, names) => {
  const server = openSession({ 'POST /api/session/s/prompt': answer })
  await expect(server.client.sendMessage({ id: 's', text: 'Go', skills: names })).rejects.toMatchObject({
    operation: 'session.prompt',
    status: names.length > 0 ? 400 : 404,
  })
  expect(posted(server)).toHaveLength(1)
})

test("skills that can't be listed are named in the instruction", async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const server = openSession({ 'GET /api/skill': () => Response.json({}, { status: 500 }) })
  await server.client.sendMessage({ id: 's', text: 'Go', messageId: 'msg_1', skills: ['css'] })
  // The instruction comes at once, with no refused prompt before it.
  expect(posted(server).map(([call]) => call)).toEqual(['synthetic', 'prompt'])
})

test('nothing is sent for an empty message', async () => {
  const server = openSession()
  await expect(server.client.sendMessage({ id: 's', text: '  ' })).rejects.toThrow('Message must have at least one part (text or file)')
  expect(server.sent).toEqual([])
})

test('a send stops at its next step when the window moves to another server', async () => {
  // Changes the endpoint while the model request is being answered, so in the middle of the send.
  const moveAway = () => {
    setRuntimeEndpoint({ apiBaseUrl: 'https://other.test', runtimeKey: 'second' })
    return null
  }
  const server = openSession({ 'POST /api/session/s/model': moveAway })
  const model = { providerID: 'lab', modelID: 'large' }
  const message = 'Message was not sent because the runtime changed.'
  await expect(server.client.sendMessage({ id: 's', runtimeKey: 'first', text: 'Go', model })).rejects.toThrow(message)
  // The key `first` is out of date by now, so this call is refused before it posts anything.
  await expect(server.client.shellSession({ sessionId: 's', runtimeKey: 'first', command: 'ls' })).rejects.toThrow(message)
  expect(posted(server).map(([call]) => call)).toEqual(['model'])
})

test('a prompt that is stopped before it leaves has surely not arrived', async () => {
  const stop = new AbortController()
  // The comma expression aborts and then answers with null, so the model request itself still
  // succeeds and the stop takes effect before `agent`.
  const server = openSession({ 'POST /api/session/s/model': () => (stop.abort(), null) })
  const choice = { model: { providerID: 'lab', modelID: 'large' }, agent: 'build' }
  // `catch` turns the error into the verdict of `isUnconfirmed`. Had the send gone through, its
  // result would come out instead of `false` and the check would fail.
  expect(await server.client.sendMessage({ id: 's', text: 'Go', ...choice, signal: stop.signal }).catch(isUnconfirmed)).toBe(false)
  expect(posted(server).map(([call]) => call)).toEqual(['model'])
})

test('a command takes its arguments as text, also when there are none', async () => {
  const server = openSession()
  await server.client.sendCommand({ id: 's', command: 'review', context: [{ text: 'Note' }] })
  // A command's context goes ahead of it as a separate post, and missing arguments become an empty
  // string.
  expect(posted(server)).toEqual([
    ['synthetic', { text: 'Note', resume: false }],
    ['command', { name: 'review', text: '' }],
  ])
})

test.each([
  ['text/plain', 'data:text/plain,a', 'text/plain', 'data:text/plain,a'],
  ['text/markdown', 'data:text/markdown;charset=utf-8,a', 'text/plain', 'data:text/plain;charset=utf-8,a'],
  ['application/toml', 'file:///a.toml', 'text/plain', 'file:///a.toml'],
  ['image/png', 'data:image/png;base64,aGk=', 'image/png', 'data:image/png;base64,aGk='],
  // No decoder runs here: the photo goes out as it came.
  ['image/heic', 'no data address', 'image/heic', 'no data address'],
])('an attachment of type %s with %s becomes %s', async (mime, url, sentMime, sentUrl) => {
  expect(await normalizeFilePart({ mime, filename: 'a', url })).toEqual({ mime: sentMime, filename: 'a', url: sentUrl })
})

test('large files arrive whole beside whatever else the prompt says, also when it goes out twice', async () => {
  const answers = [refusal('SkillNotFoundError', 'No skill'), () => Response.json({ data: {} })]
  const server = openSession({ 'POST /api/session/s/prompt': () => answers.shift()!() })
  // Longer than the 100,000 characters from which an address is replaced by a short mark, so both
  // files take that path.
  const urls = ['A', 'B'].map((letter) => `data:image/png;base64,${letter.repeat(200_000)}`)
  // Looks like a mark but stands for no file, so it must come through unchanged. The quotes here
  // and in the file names check that the JSON around the inserted files stays intact.
  const text = 'See "morvalen-long-address:none"'
  const files = urls.map((url) => ({ mime: 'image/png', filename: '"quoted".png', url }))
  await server.client.sendMessage({ id: 's', text, files, skills: ['Styles'] })
  const prompts = server.sent
    .filter(({ call }) => call.endsWith('/prompt'))
    .map(({ body }) => body as { text: string; files: { uri: string }[] })
  // Their places, as a failure would print them whole.
  expect(prompts.map((prompt) => [prompt.text, ...prompt.files.map(({ uri }) => urls.indexOf(uri))])).toEqual([
    [text, 0, 1],
    [text, 0, 1],
  ])
})
