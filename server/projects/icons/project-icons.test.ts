/*
 * Sends requests to the icon routes, over a real settings file and real project folders, and tries
 * the drawing helpers directly. Before a test the folder, the settings and the app are made anew,
 * and afterwards the folder is removed, so no icon passes from one test to the next. A project is
 * known to the routes by an id made from its path, and only once the settings list it. Results are
 * therefore checked in two places: in the answer, and in the iconImage that the settings keep.
 */
import { Hono } from 'hono'
import { mkdir, mkdtemp, realpath, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { maxProjectIconBytes, projectIdForPath } from '../../../src/contract/projects'
import type { HttpFailure } from '../../http/failure'
import type { Services } from '../../services'
import { openSettingsFile, type SettingsFile } from '../../settings/settings-file'
import { iconTypeOf, tintDrawing } from './icon-image'
import { projectIconsRoom } from './project-icons'

/**
 * A beginning is enough, because the type is told from the first bytes. In latin1 \x89 stays one
 * byte; UTF-8 would make it two.
 */
const png = Buffer.from('\x89PNG\r\n\x1a\n0000', 'latin1')
/**
 * What stands before the root must not hide it: iconTypeOf takes the declaration and the comment
 * away before it looks for the svg element.
 */
const svg = '<?xml version="1.0"?>\n<!-- drawn -->\n<svg xmlns="http://www.w3.org/2000/svg"><path d="M0 0h9"/></svg>'
const dataUrl = (type: string, bytes: Buffer | string) => `data:${type};base64,${Buffer.from(bytes).toString('base64')}`

let root: string
let settings: SettingsFile
let http: Hono

beforeEach(async () => {
  // The temporary folder can itself lie behind a link, as on macOS. Ids are made from paths, so
  // the real one is taken first.
  root = await realpath(await mkdtemp(join(tmpdir(), 'icons-')))
  settings = await openSettingsFile(root, { info: vi.fn(), warn: vi.fn() })
  // What a route throws becomes a response here, so that the tests can read its status.
  http = new Hono().onError((error) => (error as HttpFailure).toResponse())
  projectIconsRoom({ http, socket: () => {} }, { environment: { dataDirectory: root, host: '127.0.0.1' }, settings } as unknown as Services)
})
afterEach(() => rm(root, { recursive: true, force: true, maxRetries: 5 }))

async function makeProject(name: string, files: Record<string, string | Buffer> = {}) {
  const path = join(root, name)
  await mkdir(join(path, 'public'), { recursive: true })
  for (const [file, content] of Object.entries(files)) await writeFile(join(path, file), content)
  return { id: projectIdForPath(path), path }
}

async function call(id: string, method: string, body?: object, query = '') {
  const response = await http.request(`/api/projects/${id}/icon${query}`, { method, body: body && JSON.stringify(body) })
  return { status: response.status, headers: response.headers, text: await response.text() }
}
const discover = async (id: string, force = false) => JSON.parse((await call(id, 'POST', { force }, '/discover')).text)
/**
 * Undefined means that nothing was ever kept for the project, null that its image was removed.
 */
const iconOf = (id: string) => {
  const projects = settings.read().projects as { id: string; iconImage?: unknown }[]
  return projects.find((project) => project.id === id)?.iconImage
}

test('keeps the image that the user chose, until they remove it', async () => {
  const project = await makeProject('app', { 'logo.png': png })
  // The label is there to show that a new image leaves the other fields of the project alone.
  await settings.change({ projects: [{ ...project, label: 'App' }] })
  const { status, text } = await call(project.id, 'PUT', { dataUrl: dataUrl('image/svg+xml', svg) })
  expect([status, JSON.parse(text).settings.projects]).toEqual([
    200,
    [{ ...project, label: 'App', iconImage: { source: 'custom', updatedAt: expect.any(Number) } }],
  ])
  // This drawing names no colour, so tintDrawing would change it; one that the user chose comes
  // back letter for letter all the same.
  const image = await call(project.id, 'GET', undefined, '?color=%23ffffff')
  expect([image.status, image.text, image.headers.get('content-type')]).toEqual([200, svg, 'image/svg+xml'])
  expect(image.headers.get('content-security-policy')).toContain('sandbox')
  expect(await discover(project.id)).toEqual({ skipped: true })

  expect((await call(project.id, 'DELETE')).status).toBe(200)
  expect([iconOf(project.id), (await call(project.id, 'GET')).status]).toEqual([null, 404])
})

// The bytes decide, not the type that the address claims: a drawing called PNG is refused. The
// last one begins as a true PNG and is 12 bytes over the limit, so its size alone is at fault.
test.each([
  ['another type', dataUrl('image/gif', 'GIF89a'), 400],
  ['a type that it is not', dataUrl('image/png', svg), 400],
  ['nothing in it', dataUrl('image/png', ''), 400],
  ['no data address', 'https://example.com/icon.png', 400],
  ['too many bytes', dataUrl('image/png', Buffer.concat([png, Buffer.alloc(maxProjectIconBytes)])), 413],
])('refuses an image with %s', async (_fault, url, status) => {
  const project = await makeProject('app')
  await settings.change({ projects: [project] })
  expect((await call(project.id, 'PUT', { dataUrl: url })).status).toBe(status)
  expect(iconOf(project.id)).toBeUndefined()
})

test('finds the icons of projects that were just added, all of them', async () => {
  // The drawing is found in spite of its capitals, and before the PNG, since favicon names are
  // tried before logo names.
  const files = { 'public/Favicon.SVG': svg, 'public/logo.png': png }
  const projects = await Promise.all(['a', 'b', 'c'].map((name) => makeProject(name, files)))
  // Asked before the settings list the projects, and all at once: none may fail for being early,
  // or overwrite what another has found.
  const discoveries = projects.map(({ id }) => discover(id))
  await settings.change({ projects })
  await Promise.all(discoveries)
  for (const { id } of projects) expect(iconOf(id)).toMatchObject({ source: 'discovered' })
  const tinted = await call(projects[0]!.id, 'GET', undefined, '?color=%23aabbcc')
  expect(tinted.text).toContain('fill="#aabbcc"')
})

test('looks at nothing outside of the project, and at nothing that is no image', async () => {
  // The group draws itself twice, and each of those again, without end.
  const endless = `<svg><g id="a"><use href="#a"/><use href="#a"/></g></svg>`
  // The other two fail by their content: one has no icon's first bytes, and one begins with html,
  // though an svg stands inside.
  const project = await makeProject('app', { 'favicon.svg': endless, 'favicon.ico': 'not found', 'public/logo.svg': '<html><svg/></html>' })
  await writeFile(join(root, 'secret.png'), png)
  // A usable PNG under a likely name, so only the place to which the link leads can rule it out.
  await symlink(join(root, 'secret.png'), join(project.path, 'favicon.png'))
  await settings.change({ projects: [project] })
  expect(await discover(project.id)).toEqual({ reason: expect.any(String) })
})

// In the second drawing "none" counts as no colour and "#000" twice as one, so both of those are
// replaced. The root has a fill already and gets only the color attribute. Two colours, as in the
// third, leave everything as it was.
test.each([
  ['no colour', '<svg><path d=""/></svg>', '<svg color="#123" fill="#123"><path d=""/></svg>'],
  [
    'one colour',
    '<svg fill="none"><path stroke="#000"/><g style="fill: #000"/></svg>',
    '<svg color="#123" fill="none"><path stroke="#123"/><g style="fill: #123"/></svg>',
  ],
  ['several colours', '<svg><path fill="red"/><path fill="#00f"/></svg>', '<svg><path fill="red"/><path fill="#00f"/></svg>'],
])('a drawing of %s', (_colors, drawing, expected) => {
  expect(tintDrawing(drawing, '#123')).toBe(expected)
  expect(iconTypeOf(Buffer.from(drawing))).toBe('image/svg+xml')
})
