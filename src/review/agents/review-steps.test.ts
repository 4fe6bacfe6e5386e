/*
 * Runs the steps of a review against a fake OpenCode held in memory, and checks what was sent and
 * how the run ended. A test opens one or more windows, puts a run into the store with begin, and
 * lets finish or single steps carry it on. The windows share the fake and the browser's storage. A
 * step returns 'wait' when an agent has to work first, and calling work() then makes the answers
 * appear. Both fakes are replaced before each test.
 */
import { beforeEach, expect, test } from 'vitest'
import type { MessageWithParts, SessionRecord } from '../../runtime/opencode/records'
import { createTestBrowser } from '../../shell/test-browser'
import type { AutoReviewRun } from './auto-review-store'
import { endMark } from './end-mark'
import type { ReviewMessage, ReviewWorld, StepResult } from './review-steps'

// Several windows over one storage, with an OpenCode that is as unreliable as the way to it.

type Session = {
  messages: MessageWithParts[]
  isWorking: boolean
  outcome: SessionRecord['outcome']
  revert?: { messageID: string }
  idle?: number
  directory?: string
}

class FakeOpenCode {
  /**
   * One counter serves ids and times, so whatever happens later has a higher number. In a fresh
   * fake, a prompt with its own id is created at 1001, its answer is msg_1002 at 1003, and the
   * session is idle from 1004. A step takes an answer as given only if idle is not older than the
   * question.
   */
  clock = 1_000
  readonly sessions = new Map<string, Session>([['original', { messages: [], isWorking: false, outcome: 'succeeded' }]])
  /** What each of them got, beside the answers. */
  readonly sent: string[] = []
  /** What a session answers to its messages, one after the other. */
  answers: Record<string, string[]> = {
    original: ['handoff', 'mended 1', 'mended 2', 'mended 3'],
    review: ['finding 1', 'finding 2', `fine\n\n${endMark}`],
  }
  /** Before and after each call. */
  chance: (call?: 'send') => void | Promise<void> = () => {}

  add(sessionId: string, role: 'user' | 'assistant', text: string, id = `msg_${(this.clock += 1)}`): void {
    const time = { created: (this.clock += 1), completed: this.clock }
    const info = { id, sessionID: sessionId, role, time } as MessageWithParts['info']
    this.sessions.get(sessionId)!.messages.push({ info, parts: [{ type: 'text', text, id: '', sessionID: '', messageID: id, time: {} }] })
  }

  /** Takes an id once, as the real one does. */
  prompt(sessionId: string, id: string, text: string): void {
    const session = this.sessions.get(sessionId)!
    // A repeated id leaves no entry in sent and starts no turn, which is what lets the tests show
    // that a second send does no harm.
    if (session.messages.some(({ info }) => info.id === id)) return
    this.sent.push(`${sessionId}: ${text}`)
    this.add(sessionId, 'user', text, id)
    session.isWorking = true
  }

  /** Ends the turns that are under way. */
  work(): void {
    for (const [id, session] of this.sessions) {
      if (!session.isWorking) continue
      // Takes the answer off the list, so the next turn gets the next one. A session without a
      // list, or with an empty one, says 'nothing more', which carries no end mark.
      this.add(id, 'assistant', this.answers[id]?.shift() ?? 'nothing more')
      Object.assign(session, { isWorking: false, idle: (this.clock += 1) })
    }
  }
}

let opencode: FakeOpenCode
let browser: ReturnType<typeof createTestBrowser>

beforeEach(() => {
  opencode = new FakeOpenCode()
  browser = createTestBrowser()
})

const describeMessage = (message: ReviewMessage) => {
  if (message.kind === 'handoff-request') return message.kind
  return `${message.kind} ${message.kind === 'first-review' ? message.handoff : message.text}`
}

async function openWindow() {
  browser.openWindow()
  const store = await import('./auto-review-store')
  const { takeStep, hasBeenLeft, clearUp } = await import('./review-steps')
  // A chance that throws before act means that nothing was done; one that throws after it means
  // that the deed is done and only the caller doesn't know.
  const call = async <Result>(act: () => Result, name?: 'send'): Promise<Result> => {
    await opencode.chance(name)
    const result = act()
    await opencode.chance(name)
    return result
  }
  const world: ReviewWorld = {
    isRunning: (run) => store.readRunning(run) !== null,
    change: store.updateRun,
    wasStopped: store.wasStopped,
    interrupt: (id) => void (opencode.sessions.get(id)!.isWorking = false),
    readSession: (id) =>
      call(() => {
        const session = opencode.sessions.get(id)
        if (!session) return null
        const { outcome, revert, idle, directory = '/p' } = session
        return { outcome, revert, directory, time: { idle } } as unknown as SessionRecord
      }),
    isAtWork: (id) => call(() => opencode.sessions.get(id)?.isWorking ?? false),
    readSince: (id, messageId) =>
      call(() => {
        const messages = opencode.sessions.get(id)?.messages ?? []
        const index = messages.findIndex(({ info }) => info.id === messageId)
        return index < 0 ? null : messages.slice(index)
      }),
    prepareReviewer: ({ reviewSessionID }) =>
      call(() => {
        if (!opencode.sessions.has(reviewSessionID))
          opencode.sessions.set(reviewSessionID, { messages: [], isWorking: false, outcome: 'succeeded' })
      }),
    discardReviewer: ({ reviewSessionID }) =>
      call(() => {
        if (opencode.sessions.get(reviewSessionID)?.messages.length === 0) opencode.sessions.delete(reviewSessionID)
      }),
    send: ({ originalSessionID, reviewSessionID }, side, ids, message) =>
      call(() => {
        opencode.prompt(side === 'original' ? originalSessionID : reviewSessionID, ids.message, describeMessage(message))
      }, 'send'),
  }
  // Parsed from storage at each call, so a test sees what has been written there and not what one
  // window remembers.
  const read = () => (JSON.parse(browser.values.get('auto-review-store') ?? '{}') as Record<string, AutoReviewRun>).original
  return {
    ...store,
    read,
    /** As its loop would: a failure is no reason to give up. */
    step: async (): Promise<StepResult | 'over'> => {
      const run = read()
      return run?.status === 'running' ? takeStep(run, world).catch(() => 'wait' as const) : 'over'
    },
    clearUp: () => clearUp(read()!, world),
    hasBeenLeft: () => hasBeenLeft(read()!, world),
  }
}

type TestWindow = Awaited<ReturnType<typeof openWindow>>

function begin({ upsertRun }: TestWindow, change: Partial<AutoReviewRun> = {}): void {
  upsertRun({
    id: 'run',
    revision: 0,
    startedAt: 1,
    originalSessionID: 'original',
    reviewSessionID: 'review',
    directory: '/p',
    runtimeKey: '',
    choice: { providerID: 'p', modelID: 'm' },
    generateHandoff: true,
    autoReview: true,
    status: 'running',
    phase: 'waiting_to_start',
    iteration: 0,
    maxIterations: 5,
    lastPrompts: {},
    ...change,
  })
}

async function finish(...windows: TestWindow[]): Promise<AutoReviewRun | undefined> {
  // Each goes at its own pace: a slow one may still act on what is long past.
  await Promise.all(
    windows.map(async ({ step }) => {
      // The bound turns a run that never ends into a failed expectation instead of a test that
      // hangs.
      for (let round = 0; round < 500; round += 1) {
        const result = await step()
        if (result === 'over') return
        if (result === 'wait') opencode.work()
      }
    }),
  )
  return windows[0]!.read()
}

/**
 * What the default answers lead to. Each response to the reviewer adds one to iteration, so two
 * findings make 2, below the limit of 5. The third review carries the end mark, which is cut off,
 * and the run completes once that text is sent, without waiting for 'mended 3'.
 */
const wholeReview = [
  'original: handoff-request',
  'review: first-review handoff',
  'original: review finding 1',
  'review: response mended 1',
  'original: review finding 2',
  'review: response mended 2',
  'original: review fine',
]

test('answers go to and fro until the reviewer has nothing left to say', async () => {
  const window = await openWindow()
  begin(window)
  expect(await finish(window)).toMatchObject({ status: 'completed', iteration: 2 })
  expect(opencode.sent).toEqual(wholeReview)
})

test('nothing is sent twice, whatever windows do at the same time, lose or do again', async () => {
  const windows = [await openWindow(), await openWindow(), await openWindow()]
  for (let seed = 1; seed <= 150; seed += 1) {
    opencode = new FakeOpenCode()
    let state = seed
    // A Lehmer generator: from a seed between 1 and the modulus it never reaches 0, so each draw
    // lies strictly between 0 and 1. The seed in the failure message tells which row of draws to
    // play again.
    const draw = () => (state = (state * 48_271) % 2_147_483_647) / 2_147_483_647
    // The eighth power makes long sleeps rare: a draw of 0.4 gives no turns, 0.5 gives 1 and 0.9
    // gives 172. A turn is one microtask, enough for another window to get in between.
    opencode.chance = async () => {
      // Now and then a window sleeps while the others go on.
      for (let turns = Math.floor(draw() ** 8 * 400); turns > 0; turns -= 1) await Promise.resolve()
      // The request, or only its answer.
      if (draw() < 0.08) throw new TypeError('Failed to fetch')
      if (draw() < 0.1) opencode.work()
    }
    begin(windows[0]!, { id: `run ${seed}` })
    expect(await finish(...windows), `seed ${seed}`).toMatchObject({ status: 'completed' })
    expect(opencode.sent, `seed ${seed}`).toEqual(wholeReview)
  }
})

test('a stop in one window holds in all, whatever another one is just doing', async () => {
  const [one, other] = [await openWindow(), await openWindow()]
  // Two moments belong to each call, before and after it. Once the handoff is there, the next step
  // makes eight calls, so moments 1 to 16 cover it, with 15 and 16 around the send; 17 to 20 fall
  // into the reading of the reviewer's answer.
  for (let moment = 1; moment <= 20; moment += 1) {
    opencode = new FakeOpenCode()
    begin(one)
    await other.step()
    opencode.work()
    let calls = 0
    let sentBefore = Infinity
    opencode.chance = (call) => {
      if ((calls += 1) !== moment) return
      one.stopRun(one.read()!)
      // What leaves at that very moment can't be held back any more.
      sentBefore = opencode.sent.length + (call === 'send' ? 1 : 0)
    }
    // After the stop no work is done: work() would end the turn by itself, and the check for a
    // working session would pass even without an interrupt.
    while ((await other.step()) === 'again') if (other.read()?.status === 'running') opencode.work()
    expect(opencode.sent.length, `moment ${moment}`).toBeLessThanOrEqual(sentBefore)
    await other.clearUp()
    expect(
      [...opencode.sessions].filter(([id, { messages }]) => id !== 'original' && messages.length === 0),
      `moment ${moment}`,
    ).toEqual([])
    // A run that was not stopped may rightly leave a turn under way, since its last message starts
    // one.
    if (sentBefore < Infinity)
      expect(
        [...opencode.sessions.values()].some(({ isWorking }) => isWorking),
        `moment ${moment}`,
      ).toBe(false)
  }
})

test('by hand only the reviewer is asked', async () => {
  const window = await openWindow()
  begin(window, { autoReview: false, generateHandoff: false })
  expect(await finish(window)).toMatchObject({ status: 'completed' })
  expect(opencode.sent).toEqual(['review: first-review null'])
})

// Each row acts while the reviewer is awaited. With a limit of 1, finding 1 and its response bring
// iteration to 1, finding 2 is still passed on, and the answer to that ends the run.
test.each<[string, (window: TestWindow) => void, Partial<AutoReviewRun>]>([
  [
    'the rounds are over',
    ({ updateRun, read }) => void updateRun(read()!, { maxIterations: 1 }),
    { status: 'stopped', reason: 'limit', iteration: 1 },
  ],
  [
    'an agent is stopped',
    () => void (opencode.sessions.get('review')!.outcome = 'interrupted'),
    { status: 'stopped', reason: 'interrupted' },
  ],
  ['an agent fails', () => void (opencode.sessions.get('review')!.outcome = 'failed'), { status: 'error' }],
  ['a session is deleted', () => void opencode.sessions.delete('review'), { status: 'stopped', reason: 'gone' }],
  [
    'the reviewed session moves to another folder',
    () => void (opencode.sessions.get('original')!.directory = '/worktree'),
    { status: 'stopped', reason: 'moved', iteration: 0 },
  ],
  [
    'the work is taken back, and another prompt has its place',
    () => {
      // The list is replaced, not added to: the run's last prompt must be missing for the step to
      // see that the work was taken back.
      opencode.sessions.get('original')!.messages = []
      opencode.add('original', 'user', 'another way')
    },
    { status: 'stopped', reason: 'taken-over', iteration: 0 },
  ],
  [
    'somebody else writes to the one that is awaited',
    () => opencode.add('review', 'user', 'and the tests?'),
    { status: 'stopped', reason: 'taken-over' },
  ],
])('it ends, and says why, when %s', async (_case, act, expected) => {
  const window = await openWindow()
  begin(window)
  while (window.read()!.phase !== 'waiting_for_reviewer') {
    await window.step()
    // No work once the phase is reached, so that act meets a reviewer whose turn is still under
    // way.
    if (window.read()!.phase !== 'waiting_for_reviewer') opencode.work()
  }
  act(window)
  expect(await finish(window)).toMatchObject(expected)
})

test('it waits while the agent works, and while messages stand taken back that a prompt would delete', async () => {
  const window = await openWindow()
  const original = opencode.sessions.get('original')!
  original.isWorking = true
  begin(window)
  expect(await window.step()).toBe('wait')
  Object.assign(original, { isWorking: false, revert: { messageID: 'x' } })
  expect(await window.step()).toBe('wait')
  expect(opencode.sent).toEqual([])
  original.revert = undefined
  expect(await window.step()).toBe('again')
})

test.each<[string, Partial<Session>, Partial<AutoReviewRun>]>([
  ['is stopped', { outcome: 'interrupted' }, { reason: 'interrupted' }],
  ['goes to another folder, where the reviewer would not see its work', { directory: '/worktree' }, { reason: 'moved' }],
])('no review begins when the agent %s before', async (_case, change, end) => {
  const window = await openWindow()
  const original = opencode.sessions.get('original')!
  // The step below has to see the agent at work: that sets awaitsWork, and only then does an
  // interrupted outcome stop a run that waits to start.
  original.isWorking = true
  begin(window, { generateHandoff: false })
  await window.step()
  Object.assign(original, { isWorking: false, ...change })
  expect(await finish(window)).toMatchObject({ status: 'stopped', ...end })
  expect(opencode.sent).toEqual([])
})

test('after a reload it goes on by itself unless somebody else has written meanwhile', async () => {
  const window = await openWindow()
  begin(window)
  await window.step()
  opencode.work()
  await window.step()
  opencode.work()
  expect(await window.hasBeenLeft()).toBe(false)
  // The first window has sent it, and closed before it noted that.
  const before = browser.values.get('auto-review-store')!
  await window.step()
  // Puts back the run from before the send: the message is in the session, but lastPrompts doesn't
  // know it. The ending that all ids of a run share tells it from a foreign prompt.
  browser.values.set('auto-review-store', before)
  expect(await window.hasBeenLeft()).toBe(false)
  opencode.add('original', 'user', 'do something else')
  expect(await window.hasBeenLeft()).toBe(true)
})

test('after a reload it also goes on when the user had a say in the work before the review began', async () => {
  const window = await openWindow()
  opencode.add('original', 'user', 'bake', 'msg_bake')
  begin(window, { generateHandoff: false, lastPrompts: { original: 'msg_bake' } })
  opencode.add('original', 'user', 'take rye')
  // Moves lastPrompts.original from 'msg_bake' on to the message about rye, which would otherwise
  // count as foreign.
  await window.step()
  expect(await window.hasBeenLeft()).toBe(false)
  opencode.add('original', 'user', 'do something else')
  expect(await window.hasBeenLeft()).toBe(true)
})

test('the end mark counts only as the last line', async () => {
  const { hasEndMark, withoutEndMark } = await import('./end-mark')
  const texts = [
    `All fine.\n\n${endMark}\n`,
    `**${endMark}**`,
    `I don't write ${endMark} yet: one thing is left.`,
    `${endMark}\nOne more thing.`,
  ]
  // A line break after the mark and bold around it are allowed. Where nothing but the mark was
  // said the rest is empty, and a step then completes the run without sending.
  expect(texts.map((text) => [hasEndMark(text), withoutEndMark(text)])).toEqual([
    [true, 'All fine.'],
    [true, ''],
    [false, texts[2]],
    [false, texts[3]],
  ])
})
