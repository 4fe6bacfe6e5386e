import { afterEach, expect, test, vi } from 'vitest'
import { doubtServer, lateModule } from './late-module'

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
