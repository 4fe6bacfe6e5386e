import { expect, test } from 'vitest'
import type { McpServerConfig } from '../../config/catalogues/mcp-servers'
import { findMcpProblem } from '../../settings/agent/mcp/mcp-problems'
import { catalogEntries, type CatalogEntry } from './catalog-entries'
import { buildCatalogMcpForm, catalogInputsComplete, fillCatalogTemplate, isServerOf, noAnswers } from './catalog-servers'

const near: CatalogEntry = {
  id: 'tides', name: 'Tides', descriptionKey: 'integrationsCatalog.entry.sentry', publisher: 'Harbour', category: 'data', homepage: 'https://tides.example',
  icon: 'bug', inputs: [{ id: 'port', labelKey: 'integrationsCatalog.input.projectRef', placeholder: '' }],
  server: { type: 'local', package: '@harbour/tides', options: ['--port={port}'], token: { variable: 'TIDES_TOKEN' } },
}
const far: CatalogEntry = { ...near, inputs: undefined, server: { type: 'remote', url: 'https://mcp.tides.example/mcp', token: { isOptional: true } } }

test('what was typed goes where the server looks for it', () => {
  expect(catalogInputsComplete(near, { inputs: { port: ' ' }, token: 'salt' })).toBe(false)
  expect(catalogInputsComplete(near, { inputs: { port: 'north' }, token: '' })).toBe(false)
  const answers = { inputs: { port: ' north ' }, token: ' sa\nlt ' }
  expect(catalogInputsComplete(near, answers)).toBe(true)
  expect(buildCatalogMcpForm(near, answers)).toMatchObject({
    name: 'tides', scope: 'user', type: 'local', command: ['npx', '-y', '@harbour/tides@latest', '--port=north'],
    environment: [{ key: 'TIDES_TOKEN', value: 'salt' }], headers: [],
  })
  expect(buildCatalogMcpForm(far, { inputs: {}, token: 'salt' }).headers).toEqual([{ key: 'Authorization', value: 'Bearer salt' }])
  expect(buildCatalogMcpForm(far, noAnswers).headers).toEqual([])
  expect(fillCatalogTemplate('{a}/{b}/{}', { a: '$&', b: ' ' })).toBe('$&/{b}/{}')
})

test.each([
  [near, { type: 'local', command: ['npx', '@harbour/tides@1.2.0', '--quiet'] }, true],
  [near, { type: 'local', command: ['node', 'my-tides.mjs'] }, false],
  [near, { type: 'remote', url: 'https://mcp.tides.example/mcp' }, false],
  [far, { type: 'remote', url: 'https://mcp.tides.example/sse' }, true],
  [far, { type: 'remote', url: 'https://localhost/mcp' }, false],
] as const)('only the server of the entry counts as its own', (entry, server, isOwn) => {
  expect(isServerOf(entry, { name: 'tides', scope: 'user', ...server } as McpServerConfig)).toBe(isOwn)
})

test.each(catalogEntries)('$name can be saved and is found again', (entry) => {
  const form = buildCatalogMcpForm(entry, noAnswers)
  expect(findMcpProblem(form, [])).toBeNull()
  expect(isServerOf(entry, form as unknown as McpServerConfig)).toBe(true)
})

test('no two entries share a name', () => expect(new Set(catalogEntries.map(({ id }) => id)).size).toBe(catalogEntries.length))
