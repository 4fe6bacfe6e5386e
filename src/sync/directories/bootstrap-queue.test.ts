/*
 * Drives a BootstrapQueue with runs that are held open by unsettled promises, so that a test
 * decides when and how a run ends. `started` records the order in which runs begin and `runs`
 * holds the latest run of each folder; both are filled by the onBootstrap handler that configure
 * installs.
 */
import { beforeEach, expect, test } from 'vitest'
import { BootstrapQueue, type BootstrapRun } from './bootstrap-queue'

// Which folder is read when. Each run of a test ends when the test says so.

let started: string[]
let runs: Map<string, { run: BootstrapRun; end(failure?: Error): Promise<void> }>
let stores: Map<string, object>
let queue: BootstrapQueue

function configure(isCurrentScope = () => true) {
  return queue.configure({
    concurrency: 2,
    isCurrentScope,
    onBootstrap: (run) =>
      new Promise((resolve, reject) => {
        started.push(run.directory)
        runs.set(run.directory, {
          run,
          // The queue goes on in microtasks after the promise settles; a timer fires after these,
          // so the follow-up runs have begun when end() returns.
          async end(failure) {
            if (failure) reject(failure)
            else resolve()
            await new Promise((settled) => setTimeout(settled, 0))
          },
        })
      }),
  })
}

beforeEach(() => {
  started = []
  runs = new Map()
  stores = new Map()
  queue = new BootstrapQueue({
    // The same object must come back for a folder as long as its store lives, since the queue
    // takes a different one as a sign that the run is outdated.
    ensure: (directory) => stores.get(directory) ?? (stores.set(directory, {}), stores.get(directory)!),
    get: (directory) => stores.get(directory),
    isComplete: () => false,
  })
  configure()
})

const demand = (directory: string, priority: BootstrapRun['priority'], force = false) => ({ directory, priority, reason: 'initial', force })

test('what is on screen comes first, and of the rest one at a time', async () => {
  queue.setDemands('sidebar', [demand('/a', 'background'), demand('/b', 'visible'), demand('/c', 'background')])
  // One run that isn't "selected" holds back the others of its sort, so /a and /c wait although a
  // second slot is free.
  expect(started).toEqual(['/b'])
  queue.request(demand('/d', 'selected'))
  queue.request(demand('/e', 'selected'))
  expect(started).toEqual(['/b', '/d'])
  await runs.get('/b')!.end()
  expect(started).toEqual(['/b', '/d', '/e'])
  queue.clearDemands('sidebar')
  await runs.get('/d')!.end()
  expect(started).toEqual(['/b', '/d', '/e'])
  expect(queue.state('/a')).toBeUndefined()
})

test('a folder is read again only when that is asked for, and not before the first reading ended', async () => {
  queue.request(demand('/a', 'selected'))
  // Comes while /a is being read, and so asks for a second run once this one ends.
  queue.request(demand('/a', 'selected', true))
  expect(started).toEqual(['/a'])
  await runs.get('/a')!.end()
  expect(started).toEqual(['/a', '/a'])
  await runs.get('/a')!.end()
  queue.request(demand('/a', 'selected'))
  expect(started).toHaveLength(2)
  expect(queue.state('/a')).toBe('complete')
})

test('after an outage folders are read when somebody looks or works there, others when they are next needed', async () => {
  for (const directory of ['/current', '/working', '/quiet']) {
    queue.request(demand(directory, 'selected'))
    await runs.get(directory)!.end()
  }
  started = []
  // /current is asked for by name, /working because the callback says so; /quiet is merely marked
  // as outdated and waits for the view below.
  const queued = queue.refresh(['/current', '/working', '/quiet'], '/current', (directory) => directory === '/working')
  expect([...queued]).toEqual(['/current', '/working'])
  await runs.get('/current')!.end()
  await runs.get('/working')!.end()
  expect(started.sort()).toEqual(['/current', '/working'])
  queue.setDemands('view', [demand('/quiet', 'visible')])
  expect(started).toContain('/quiet')
})

test('a failure stays until something new gives hope', async () => {
  queue.setDemands('view', [demand('/a', 'selected')])
  await runs.get('/a')!.end(new Error('down'))
  expect([queue.state('/a'), queue.failure('/a')]).toEqual(['failed', 'generic'])
  // The same demand again is no reason to repeat a failed read.
  queue.setDemands('view', [demand('/a', 'selected')])
  expect(started).toHaveLength(1)
  expect([...queue.retryFailed()]).toEqual(['/a'])
  expect(started).toHaveLength(2)
  expect(queue.failure('/a')).toBeUndefined()
})

test('a folder whose sessions were read and whose environment was not is read again, too', async () => {
  queue.setDemands('view', [demand('/a', 'selected')])
  const { run, end } = runs.get('/a')!
  run.trackInitialization(Promise.reject(new Error('down')))
  await end()
  expect(queue.state('/a')).toBe('complete')
  expect([...queue.retryFailed()]).toEqual(['/a'])
  expect(started).toEqual(['/a', '/a'])
})

test('another server makes what runs worthless, and begins anew with what views demand', async () => {
  queue.setDemands('view', [demand('/a', 'selected')])
  // Held here because the second run of /a takes its place in `runs`.
  const old = runs.get('/a')!
  queue.clear()
  stores.clear()
  expect(old.run.isCurrent()).toBe(false)
  configure()
  expect(started).toEqual(['/a', '/a'])
  old.run.trackInitialization(Promise.resolve())
  // The late failure belongs to the earlier generation and must not touch the state of the run
  // that replaced it.
  await old.end(new Error('late'))
  expect(queue.state('/a')).toBe('running')
  await runs.get('/a')!.end()
  expect(queue.state('/a')).toBe('complete')
})
