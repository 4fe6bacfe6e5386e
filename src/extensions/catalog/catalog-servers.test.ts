/*
 * Checks how typed answers become the configuration of a server, and how a configured server is
 * recognised as the one of an entry. Made-up entries cover the edge cases of filling in and
 * comparing. The last tests run over the real catalog, so a new entry there is covered without a
 * change here.
 */
import { expect, test } from 'vitest'
import type { McpServerConfig } from '../../config/catalogues/mcp-servers'
import { findMcpProblem } from '../../settings/agent/mcp/mcp-problems'
import { catalogEntries, featuredEntries } from './catalog-entries'
import type { CatalogEntry, CatalogServer } from './catalog-entry'
import { buildCatalogMcpForm, catalogInputsComplete, fillCatalogTemplate, isServerOf, noAnswers } from './catalog-servers'

const near: CatalogServer = {
  kind: 'mcp',
  type: 'local',
  package: '@harbour/tides',
  options: ['--port={port}'],
  token: { variable: 'TIDES_TOKEN' },
}
const far: CatalogServer = { kind: 'mcp', type: 'remote', url: 'https://mcp.tides.example/mcp', token: { isOptional: true } }
/**
 * Holds `near` alone, whose token isn't optional: the port and the token are both required below.
 * `far` is handed over directly.
 */
const tides: CatalogEntry = {
  id: 'tides',
  name: 'Tides',
  descriptionKey: 'integrationsCatalog.entry.sentry',
  detailsKey: 'integrationsCatalog.details.sentry',
  publisher: 'Harbour',
  categories: ['data'],
  homepage: 'https://tides.example',
  icon: 'bug',
  color: '#6c5fc7',
  inputs: [{ id: 'port', labelKey: 'integrationsCatalog.input.projectRef', placeholder: '' }],
  components: [near],
}

test('what was typed goes where the server looks for it', () => {
  expect(catalogInputsComplete(tides, { inputs: { port: ' ' }, token: 'salt' })).toBe(false)
  expect(catalogInputsComplete(tides, { inputs: { port: 'north' }, token: '' })).toBe(false)
  // The port is trimmed at its ends, while the token loses all whitespace, also the line break
  // inside: ' sa\nlt ' becomes 'salt'.
  const answers = { inputs: { port: ' north ' }, token: ' sa\nlt ' }
  expect(catalogInputsComplete(tides, answers)).toBe(true)
  expect(buildCatalogMcpForm('tides', near, answers)).toMatchObject({
    name: 'tides',
    scope: 'user',
    type: 'local',
    command: ['npx', '-y', '@harbour/tides@latest', '--port=north'],
    environment: [{ key: 'TIDES_TOKEN', value: 'salt' }],
    headers: [],
  })
  expect(buildCatalogMcpForm('tides', far, { inputs: {}, token: 'salt' }).headers).toEqual([{ key: 'Authorization', value: 'Bearer salt' }])
  expect(buildCatalogMcpForm('tides', far, noAnswers).headers).toEqual([])
  // '$&' has to arrive literally, although a replacement string would read it as the matched text.
  // The blank answer for `b` counts as none, so its place stays, and `{}` holds no name to
  // replace.
  expect(fillCatalogTemplate('{a}/{b}/{}', { a: '$&', b: ' ' })).toBe('$&/{b}/{}')
})

// A local server is recognised by its package, whatever the version and options; a remote one by
// its host, so /sse matches /mcp.
test.each([
  [near, { type: 'local', command: ['npx', '@harbour/tides@1.2.0', '--quiet'] }, true],
  [near, { type: 'local', command: ['node', 'my-tides.mjs'] }, false],
  [near, { type: 'remote', url: 'https://mcp.tides.example/mcp' }, false],
  [far, { type: 'remote', url: 'https://mcp.tides.example/sse' }, true],
  [far, { type: 'remote', url: 'https://localhost/mcp' }, false],
] as const)('only the server of the entry counts as its own', (own, server, isOwn) => {
  expect(isServerOf(own, { name: 'tides', scope: 'user', ...server } as McpServerConfig)).toBe(isOwn)
})

const offered = catalogEntries.flatMap(({ id, components }) =>
  components.flatMap((server) => (server.kind === 'mcp' ? [{ id, server }] : [])),
)
test.each(offered)('the server of $id can be saved and is found again', ({ id, server }) => {
  // Without answers, places in braces stay in the form, and it has to pass the check even so.
  const form = buildCatalogMcpForm(id, server, noAnswers)
  expect(findMcpProblem(form, [])).toBeNull()
  expect(isServerOf(server, form as unknown as McpServerConfig)).toBe(true)
})

test('each name stands for one entry, also among those in front', () => {
  const ids = catalogEntries.map(({ id }) => id)
  expect(new Set(ids).size).toBe(ids.length)
  // The list silently skips a featured id that has no entry, so a typing error would show up only
  // here.
  expect(ids).toEqual(expect.arrayContaining(featuredEntries))
})
