/*
 * Checks that the catalogue load tries its sources in order, runs once for a server until it fails
 * or is invalidated, and that the list of callable providers keeps only texts. The tests swap the
 * fake server's answers midway and count the calls, so the load state left by one step decides
 * what the next one asks.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { createFakeServer } from '../../runtime/opencode/test-server'
import { readCallableProviders } from './callable-providers'
import { useConfigStore } from '../config-store'
import { ensureModelCatalogue, invalidateModelMetadataCache } from './model-catalogue'

afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

it('asks the next source when one fails, and again later when all do', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { answers, calls } = createFakeServer({ 'GET /api/config/model-catalog': () => new Response(null, { status: 503 }) })
  const [own, open] = ['GET /api/config/model-catalog', 'GET /api.json']
  await ensureModelCatalogue()
  expect(calls()).toEqual([own, open])
  expect(String(warn.mock.calls[0]?.[1])).toContain('Metadata request to /api/config/model-catalog returned status 503')

  answers[open] = { acme: { models: { large: {} } } }
  await Promise.all([ensureModelCatalogue(), ensureModelCatalogue()])
  await ensureModelCatalogue()
  expect([...useConfigStore.getState().modelsMetadata.keys()]).toEqual(['acme/large'])
  // The first source still refuses, so one load costs two calls: 2 + 2 = 4. The parallel call and
  // the later one find `loading` set for this server and ask nothing.
  expect(calls()).toHaveLength(4)
  invalidateModelMetadataCache()
  await ensureModelCatalogue()
  expect(calls()).toHaveLength(6)
})

it('reads which providers can write short texts', async () => {
  const { answers, sent } = createFakeServer({ 'GET /api/small-model': { authenticatedProviders: ['acme', 1, 'house'] } })
  expect(await readCallableProviders('/my shop')).toEqual(['acme', 'house'])
  expect(sent[0]?.query).toEqual({ directory: '/my shop' })
  answers['GET /api/small-model'] = () => new Response('busy', { status: 503 })
  // A refused request gives undefined, which callers can tell from an empty list.
  expect(await readCallableProviders('')).toBeUndefined()
})
