import { afterEach, expect, test, vi } from 'vitest'
import { doubtServer, lateModule } from './late-module'
import { noteMissedFiles } from './page-files'

afterEach(() => vi.unstubAllGlobals())

test('no file is asked for while the server is away, for it would never come in this page', async () => {
  const fetchHead = vi.fn<typeof fetch>().mockRejectedValue(new TypeError('Failed to fetch'))
  vi.stubGlobal('fetch', fetchHead)
  vi.stubGlobal('location', new URL('http://localhost:4780/'))
  vi.stubGlobal('document', { querySelector: () => ({ src: 'http://localhost:4780/assets/main.js' }) })
  vi.spyOn(console, 'warn').mockReturnValue()
  const importModule = vi.fn(() => Promise.resolve('the view'))
  const late = lateModule(importModule, { isOnDemand: true })

  doubtServer()
  expect(await late.load()).toBeNull()
  expect(importModule).not.toHaveBeenCalled()

  fetchHead.mockResolvedValue(new Response())
  expect(await late.load()).toBe('the view')
})

test('once the server is back, a file that could not be fetched ahead is fetched before it is imported', async () => {
  const address = 'http://localhost:4780/assets/view.js'
  const steps: string[] = []
  vi.stubGlobal('document', {
    addEventListener: (_type: string, listener: (event: object) => void) => listener({ target: { rel: 'modulepreload', href: address } }),
    querySelector: () => null,
  })
  vi.stubGlobal('fetch', async (file: string) => {
    steps.push(file)
    return new Response()
  })
  noteMissedFiles()
  doubtServer()

  const load = (name: string) => lateModule(async () => steps.push(name), { isOnDemand: true }).load()
  await Promise.all([load('view'), load('another view')])
  expect(steps).toEqual([address, 'view', 'another view'])
})
