/*
 * Covers the plain functions behind the browser: recognising the application's own address,
 * reading viewport sizes, walking through visited pages and merging lists of servers. They run
 * without a real page, on a stubbed location and a runtime state that are put back after each
 * test.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { changeRuntimeState } from '../../runtime/endpoint-state'
import { isApplicationAddress } from './application-address'
import { createVisitedList, step, visit } from './framed/visited-list'
import { mergeServers } from './new-tab/dev-servers'
import { readViewport, resizeViewport, writeViewport } from './viewports'

beforeEach(() => void vi.stubGlobal('location', new URL('http://localhost:4780/')))
afterEach(() => {
  vi.unstubAllGlobals()
  changeRuntimeState({ apiBaseUrl: '' })
})

it('knows the application under every name of its machine', () => {
  const isOwn = (address: string) => isApplicationAddress(address)
  expect(['http://localhost:4780/x', 'http://127.0.0.1:4780', 'http://study.local:4780', 'http://192.168.1.7:4780/'].map(isOwn)).toEqual([
    true,
    true,
    true,
    true,
  ])
  // None of these has port 4780, which decides alone because it is neither 80 nor 443.
  expect(['http://localhost:5173', 'https://example.com', 'about:blank'].map(isOwn)).toEqual([false, false, false])
  // Port 443 is shared by many sites, so here the hostname must match too; the http address has
  // port 80, which no server here uses.
  changeRuntimeState({ apiBaseUrl: 'https://morvalen.example.com' })
  expect(['https://morvalen.example.com/settings', 'https://example.com', 'http://morvalen.example.com'].map(isOwn)).toEqual([
    true,
    false,
    false,
  ])
})

it('reads sizes as people and agents write them', () => {
  // 99999x1 is pulled to the bounds, 4000 and 200. "fill" gives null, which is a valid answer,
  // unlike the undefined for unreadable sizes below.
  expect(['phone', '1024 x 768', '99999x1', 'fill'].map(readViewport)).toEqual([
    { width: 390, height: 844 },
    { width: 1024, height: 768 },
    { width: 4000, height: 200 },
    null,
  ])
  expect(['', 'huge', '10', 7, undefined].map(readViewport)).toEqual(Array(5).fill(undefined))
  // Without a size before, the height that isn't given becomes 800.
  expect(resizeViewport(null, { width: 390 })).toEqual({ width: 390, height: 800 })
  expect(readViewport(writeViewport({ width: 820, height: 1180 }))).toEqual({ width: 820, height: 1180 })
})

it('goes back and forward like a browser', () => {
  const third = visit(visit(createVisitedList('a'), 'b'), 'c')
  // The page that is already open isn't added again.
  expect(visit(third, 'c')).toEqual(third)
  // At the end a step forward returns the very same object, hence toBe.
  expect(step(third, 1)).toBe(third)
  // Two steps back lead from c to a; visiting d there drops b and c.
  expect(visit(step(step(third, -1), -1), 'd')).toEqual({ addresses: ['a', 'd'], index: 1 })
})

it('lists a server once, the ones of the project first', () => {
  const discovered = [
    { url: 'http://localhost:3000', port: 3000 },
    { url: 'http://localhost:5173', port: 5173 },
  ]
  // The first two share port 5173 and become one entry under the first address, which also takes
  // in the discovered server of that port. The third is no URL and is left out.
  const announced = ['http://localhost:5173/shop', 'http://127.0.0.1:5173', 'no address']
  expect(mergeServers(announced, discovered)).toEqual([
    { url: 'http://localhost:5173/shop', port: 5173, isAnnounced: true },
    { url: 'http://localhost:3000', port: 3000, isAnnounced: false },
  ])
})
