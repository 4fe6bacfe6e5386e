import { expect, test } from 'vitest'
import { Journal } from './journal'

test('what is logged can be read again without what is private, and what repeats itself is told once', () => {
  const logged: unknown[][] = []
  const journal = new Journal({ info: (...line) => logged.push(line), warn: (...line) => logged.push(line) })
  journal.info('access', 'Somebody at 10.20.30.40 (network) signed in')
  journal.info('access', `Somebody removed the device ${JSON.stringify('Ada "Countess" Lovelace’s iPhone')}`)
  const cause = Object.assign(new Error('connect ECONNREFUSED 10.20.30.40:443'), { code: 'ECONNREFUSED' })
  const fail = () => journal.warn('git', 'A pull failed', new Error('https://ada:love@example.com/x', { cause }))
  for (let count = 0; count < 3; count += 1) fail()
  journal.warn('agent', 'whatever it works on')

  const { events, coverage } = journal.read()
  expect(logged).toHaveLength(6)
  expect(events).toMatchObject([
    { source: 'server/access', action: 'Somebody at •••• (network) signed in' },
    { action: 'Somebody removed the device "••••"' },
    { source: 'server/git', action: 'A pull failed', count: 3 },
  ])
  expect(events[2]!.detail).toMatch(
    /^Error: https:\/\/••••\/x \(journal\.test\.ts:\d+:\d+\), because Error ECONNREFUSED: connect ECONNREFUSED ••••/,
  )
  expect(coverage).toMatchObject([{ omitted: 0 }, { filtered: 1 }])
})
