/*
 * Checks the calculations behind the usage views: bars of the chart, unknown costs, the folders of
 * a project and the estimated shares of the context. Most inputs are plain records built by small
 * helpers, with numbers chosen so that a wrong grouping shows in the result.
 */
import { describe, expect, test } from 'vitest'
import type { UsageSum } from '../contract/usage'
import type { MessageWithParts } from '../runtime/opencode/records'
import { useSessionSpaces } from '../sessions/spaces/session-spaces'
import type { WorktreeRecord } from '../sessions/worktrees/worktree-records'
import { estimateShares, messagesInContext } from './context/context-shares'
import { addUsage, valueOf } from './statistics/figures'
import { buildUsageBars, startOfRange } from './statistics/period'
import { scopeOfProject, sumByProject } from './statistics/project-usage'

/**
 * One step with nothing else known or spent; a test names just the fields it is about.
 */
const sum = (more: Partial<UsageSum> = {}): UsageSum => ({
  steps: 1,
  cost: 0,
  withoutTokens: 0,
  withoutCost: 0,
  tokens: { input: 0, output: 0, reasoning: 0, cacheRead: 0, cacheWrite: 0 },
  ...more,
})

describe('bars', () => {
  const barsOf = (days: number) => {
    // Starts in the afternoon and ends in the morning, so hours must not affect the count of days.
    // For one day the end even lies before the start. Days beyond February roll over into later
    // months.
    const range = { from: new Date(2024, 1, 1, 15).getTime(), to: new Date(2024, 1, days, 9).getTime() }
    return buildUsageBars({ range, days: [{ date: '2024-02-29', ...sum({ steps: 4 }) }] })
  }
  // The clocks change meanwhile in most places that change them.
  test.each([
    [1, 1, 1],
    [92, 92, 1],
    [93, 14, 2],
    [400, 58, 1],
  ])('%i days make %i bars, the last of %i days', (days, count, lastDays) => {
    const bars = barsOf(days)
    const { start, end } = bars.at(-1)!
    // Bars go by day up to 92 days and by week from 93: 93 is 13 weeks and 2 days, 400 is 57 weeks
    // and 1 day. Rounding absorbs the hour that a clock change adds or takes.
    expect([bars.length, Math.round((end.getTime() - start.getTime()) / 86_400_000) + 1]).toEqual([count, lastDays])
    // The 4 steps lie on 29 February, so they must turn up exactly once in ranges of more than 28
    // days, and not in the range of one day.
    expect(addUsage(bars.flatMap((bar) => bar.days)).steps).toBe(days > 28 ? 4 : 0)
  })

  test('"7 days" begin at midnight six days ago', () => {
    // Today counts as one of the seven: 26 to 29 February and 1 to 3 March, as 2024 is a leap
    // year.
    expect(startOfRange('7d', new Date(2024, 2, 3, 23, 59))).toBe(new Date(2024, 1, 26).getTime())
  })
})

// A cost of zero is unknown as soon as steps without a cost are in it. A positive sum stays,
// though it is incomplete.
test.each([
  [{ cost: 0, withoutCost: 0 }, 0],
  [{ cost: 0, withoutCost: 2 }, null],
  [{ cost: 1.5, withoutCost: 2 }, 1.5],
])('the cost of %j is %j', (given, value) => expect(valueOf(sum(given), 'cost')).toBe(value))

test('a project has its worktrees, also its isolated spaces that have gone, and not the projects in it, in its own figures as in the list', () => {
  const projects = [
    { id: 'a', path: '/app' },
    { id: 'b', path: '/app/docs' },
  ]
  const worktreesByProject = new Map([['/app', [{ path: '/trees/blue', projectDirectory: '/app' } as WorktreeRecord]]])
  const spaces = [{ id: 's-1', name: 'Lab', projectDirectory: '/app', directory: '/spaces/s-1', isRunning: false }]
  useSessionSpaces.setState({ spaces })
  // The second deleted space names no project, so it must not appear in the scope.
  const deletedSpaces = { '/spaces/s-2': { name: 'Old', projectDirectory: '/app' }, '/spaces/s-3': { name: 'Older' } }
  expect(scopeOfProject(projects[0]!, { projects, worktreesByProject, spaces, deletedSpaces })).toEqual({
    directories: ['/app', '/spaces/s-1', '/spaces/s-2', '/trees/blue'],
    except: ['/app/docs'],
  })
  // Powers of ten give each folder its own digit: 10101 for the project is 1 from its source
  // folder, 100 from the worktree and 10000 from the deleted space.
  const folders = ['/app/src', '/app/docs/en', '/trees/blue', '/gone', '/spaces/s-2/src'].map((directory, index) => ({
    directory,
    ...sum({ cost: 10 ** index }),
  }))
  expect(sumByProject(folders, { projects, worktreesByProject, deletedSpaces }).map(({ directory, cost }) => [directory, cost])).toEqual([
    ['/app', 10_101],
    ['/app/docs', 10],
    ['/gone', 1000],
  ])
})

describe('what fills the context', () => {
  const base = { sessionID: 's', time: { created: 1 } }
  const message = (role: string, parts: object[], more = {}) =>
    ({ info: { ...base, id: 'm', role, ...more }, parts }) as unknown as MessageWithParts
  // The output is empty, but its recorded length of 3998 characters makes about 1000 tokens at
  // four characters each.
  const read = {
    type: 'tool',
    tool: 'read',
    state: { status: 'completed', input: {}, output: '', metadata: { morvalenOutput: { chars: 3998 } } },
  }
  // The text before the compaction must not count. What remains is 400 characters of summary, 800
  // of user text and 400 of reasoning, so 100, 200 and 100 tokens.
  const messages = [
    message('user', [{ type: 'text', text: 'x'.repeat(9000) }]),
    message('compaction', [], { status: 'completed', summary: 'x'.repeat(400) }),
    message('user', [
      { type: 'text', text: 'x'.repeat(800) },
      { type: 'file', mime: 'image/png', url: `data:${'x'.repeat(9000)}` },
    ]),
    message('assistant', [{ type: 'reasoning', text: 'x'.repeat(400) }, read]),
  ]

  test('outputs that the window dropped count, pictures and what was compacted do not', () => {
    expect(estimateShares(messagesInContext(messages), 2000)).toEqual({ user: 200, assistant: 100, tool: 1000, other: 100, rest: 600 })
  })

  test('the shares never exceed what was counted', () => {
    // The estimate comes to 1400 and the counted total is 700, so each share is halved and no rest
    // remains.
    expect(estimateShares(messagesInContext(messages), 700)).toEqual({ user: 100, assistant: 50, tool: 500, other: 50, rest: 0 })
  })
})
