/*
 * Runs a registry on a fake clock to show when stores are dropped and when views are told. Each
 * test starts with 31 stores used at the same moment, and time moves only by hand. Eviction is
 * called directly, without waiting for the microtask that marking schedules.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ChildStoreRegistry } from './child-store-registry'

// Which folders stay in memory.

let registry: ChildStoreRegistry

beforeEach(() => {
  vi.useFakeTimers()
  registry = new ChildStoreRegistry({ seedsSessions: () => false })
  for (let index = 0; index < 31; index++) registry.ensureChild(`/${index}`, { bootstrap: false })
})

afterEach(() => vi.useRealTimers())

const use = (...directories: string[]) => {
  for (const directory of directories) registry.mark(directory)
  registry.runEviction()
}
const isGone = (directory: string) => registry.getChild(directory) === undefined

test('one folder too many is no reason to drop one that was just used', () => {
  vi.advanceTimersByTime(29_000)
  registry.runEviction()
  expect(registry.children.size).toBe(31)
  vi.advanceTimersByTime(1_000)
  // Now '/0' is the newest and the other 30 are equally old, so '/1' goes as the first of them in
  // the map.
  use('/0')
  expect([registry.children.size, isGone('/1')]).toEqual([30, true])
})

test('folders in use and folders that wait for the user stay however old they are', () => {
  registry.pin('/1')
  registry.setBootstrapDemand('view', [{ directory: '/2', priority: 'visible', reason: 'initial' }])
  const request = { id: 'r', sessionID: 's', action: 'edit', resources: [] }
  registry.getChild('/3')!.setState({ permission: { s: [request] } })
  vi.advanceTimersByTime(1_200_000)
  use('/4')
  expect([...registry.children.keys()]).toEqual(['/1', '/2', '/3', '/4'])
  // Removing the last pin evicts at once, and '/1' was last used 20 minutes ago.
  registry.unpin('/1')
  expect(isGone('/1')).toBe(true)
})

test('views hear of what they asked for, in stores that come later, too', () => {
  const heard = vi.fn()
  const stop = registry.subscribeAllSelected(({ session }) => session, heard)
  registry.getChild('/1')!.setState({ status: 'partial' })
  expect(heard).not.toHaveBeenCalled()
  const late = registry.ensureChild('/late', { bootstrap: false })
  late.setState({ session: [] })
  // One call for the arrival of '/late', one for its new array, which differs by identity though
  // it is just as empty.
  expect(heard).toHaveBeenCalledTimes(2)
  stop()
  late.setState({ session: [] })
  expect(heard).toHaveBeenCalledTimes(2)
})
