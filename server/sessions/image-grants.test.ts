/*
 * Sends requests to the image grant route and checks which files it opens, against a temporary
 * folder with pictures, text named like a picture, videos and two links. The folder is written
 * once before the tests, which share it and leave it unchanged. askFor builds a new app for each
 * call, with a fake OpenCode that knows a single message, so a test chooses what that message says
 * and which sources are asked for. Grants land in the shared outsideFileGrants, where one test
 * looks them up.
 */
import { Hono } from 'hono'
import { mkdir, mkdtemp, realpath, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { ImageGrantAnswer } from '../../src/contract/image-grants'
import { outsideFileGrants } from '../files/grants'
import type { HttpFailure } from '../http/failure'
import type { Services } from '../services'
import { imageGrantsRoom } from './image-grants'

/**
 * In latin1 "\x89" is one byte. UTF-8 would make two of it, and the file would no longer begin
 * like a PNG.
 */
const png = Buffer.from('\x89PNG\r\n\x1a\n and more', 'latin1')
let disk: string

beforeAll(async () => {
  // The temporary folder may itself lie behind a link. The route answers with resolved paths,
  // which would then match neither the expected ones nor the prefix in the fake workspace.
  disk = await realpath(await mkdtemp(join(tmpdir(), 'image-grants-')))
  await mkdir(join(disk, 'project'))
  const files = {
    'project/a_b.png': png,
    'project/100%?.png': png,
    'project/with blank.png': png,
    'project/film.mp4': 'film',
    'project/text.png': 'a password',
    'outside.png': png,
    'secret.png': 'a password',
    'unnamed.png': png,
    'film.mp4': 'film',
  }
  for (const [path, content] of Object.entries(files)) await writeFile(join(disk, path), content)
  await symlink(join(disk, 'secret.png'), join(disk, 'project/link.png'))
  await symlink(join(disk, 'outside.png'), join(disk, 'project/way-out.png'))
})

afterAll(() => rm(disk, { recursive: true, force: true, maxRetries: 5 }))

async function askFor(sources: string[], message: object, messageId = 'msg_1') {
  const http = new Hono().onError((error) => (error as HttpFailure).toResponse())
  const openCode = {
    request: async (path: string) =>
      path === '/api/session/ses_1/message/msg_1' ? Response.json({ data: message }) : new Response(null, { status: 404 }),
  }
  // Gets the path after links are resolved, so project/way-out.png counts as outside.
  const workspace = { contains: async (path: string) => path.startsWith(join(disk, 'project/')) }
  imageGrantsRoom({ http, socket: () => {} }, { openCode, workspace } as unknown as Services)
  const body = JSON.stringify({ directory: join(disk, 'project'), messageId, sources })
  const response = await http.request('/api/morvalen/sessions/ses_1/markdown-image-grants', { method: 'POST', body })
  return ((await response.json()) as ImageGrantAnswer).results
}

const answer = (text: string) => ({ type: 'assistant', content: [{ type: 'text', text }] })

// "with%20blank.png?v=1#top" is found at the third try: as written, without "?v=1#top", then
// decoded. "100%?.png" exists as written, so its "?" cuts nothing off.
test.each([
  ['a_b.png', '![x](a\\_b.png)', 'ready'],
  ['with%20blank.png?v=1#top', '![x](with%20blank.png?v=1#top)', 'ready'],
  ['100%?.png', '![x](<100%?.png>)', 'ready'],
  ['film.mp4', '![x](film.mp4)', 'ready'],
  ['text.png', '![x](text.png)', 'error'],
  ['link.png', '![x](link.png)', 'error'],
  ['gone.png', '![x](gone.png)', 'missing'],
  ['a_b.png', 'Another picture', 'error'],
])('%s in the project, for the message "%s": %s', async (source, text, status) => {
  const [result] = await askFor([source], answer(text))
  expect(result?.status).toBe(status)
  expect(result?.outsideFileGrant).toBeUndefined()
})

test('outside the project a picture of the message opens, and that file alone', async () => {
  const named = (name: string) => join(disk, name)
  const sources = [
    named('outside.png'),
    `file://${named('outside.png')}`,
    'way-out.png',
    named('secret.png'),
    named('unnamed.png'),
    named('film.mp4'),
  ]
  // unnamed.png is a real picture and fails because the message doesn't name it. film.mp4 is named
  // and fails because videos count only inside the workspace.
  const message = answer(
    sources
      .filter((source) => !source.includes('unnamed'))
      .map((source) => `![](${source})`)
      .join(' '),
  )
  const results = await askFor(sources, message)
  expect(results.map(({ status }) => status)).toEqual(['ready', 'ready', 'ready', 'error', 'error', 'error'])
  // All three spellings lead to outside.png, and the grant is for that file, not for the link.
  for (const { path, outsideFileGrant = '' } of results.slice(0, 3)) {
    expect([path, outsideFileGrants.find(outsideFileGrant)]).toEqual([named('outside.png'), named('outside.png')])
  }
})

test('an address of another computer is not looked up', async () => {
  const place = join(disk, 'outside.png')
  // The third begins with "//" only once it is decoded. outside.png exists, so "missing" shows
  // that it was not opened through these spellings.
  const sources = [`/${place}`, `/${place}`.replaceAll('/', '\\'), `%2F${place}`.replace('%2F/', '%2F%2F')]
  const results = await askFor(sources, { type: 'user', text: sources.join(' ') })
  expect(results.map(({ status }) => status)).toEqual(['missing', 'missing', 'missing'])
})

test('a page in the message counts, a message of another session does not', async () => {
  const page = { type: 'assistant', content: [{ type: 'tool', name: 'render', state: { input: { html: '<img src="a_b.png">' } } }] }
  expect((await askFor(['a_b.png'], page))[0]?.status).toBe('ready')
  expect((await askFor(['a_b.png'], page, 'msg_2'))[0]?.status).toBe('error')
})
