import { afterEach, expect, test, vi } from 'vitest'
import { importAnyway, noteMissedFiles } from './missed-files'

afterEach(() => vi.unstubAllGlobals())

test('a part is imported again once the files are there that could not be fetched ahead', async () => {
  const [view, library] = ['view', 'library'].map((name) => `http://localhost:4780/assets/${name}.js`)
  const listeners: ((event: object) => void)[] = []
  vi.stubGlobal('document', { addEventListener: (_type: string, listener: (event: object) => void) => listeners.push(listener) })
  const steps: string[] = []
  let isServerThere = false
  vi.stubGlobal('fetch', async (address: string) => {
    steps.push(address)
    if (!isServerThere) throw new TypeError('Load failed')
    return new Response()
  })
  const missing = new Set([view, library])
  // As Safari does it.
  const importModule = async () => {
    steps.push('import')
    if (![...missing].every((address) => isServerThere && steps.includes(address ?? '')))
      throw new TypeError('Importing a module script failed.')
    return 'the view'
  }
  noteMissedFiles()
  for (const href of missing) listeners.forEach((listener) => listener({ target: { rel: 'modulepreload', href } }))

  await expect(importAnyway(importModule)).rejects.toThrow('failed')
  expect(steps).toEqual(['import', view])
  steps.length = 0
  isServerThere = true
  expect(await importAnyway(importModule)).toBe('the view')
  expect(steps).toEqual(['import', view, library, 'import'])
  expect(await importAnyway(importModule)).toBe('the view')
  expect(steps).toHaveLength(5)
})
