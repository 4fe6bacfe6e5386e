/*
 * Profiles the page for ten seconds while somebody types and an answer streams, and works out how
 * much script time falls to the files that `recording` matches. A development server and a browser
 * come first, then a session is created, opened and set streaming, so that the profiler sees
 * neither page load nor setup. readProfile turns the raw samples into two rates, one for the
 * matched code and one for all scripts.
 */
import { once } from 'node:events'
import { createServer } from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'
import { chromium } from '@playwright/test'
import { connectAgent } from '../e2e/prompt'
import { findChromium, withoutOwnPages } from '../scripts/chromium.mjs'
import { openProject } from './application'
import { whileTyping } from './composer'
import type { Figure } from './figure'
import { benchProject, startDevelopmentServer } from './processes'
import { startStreaming } from './transcript'

/**
 * Tested against the URL of each profiled function. It has no end anchor, so a folder, a file
 * extension or a query may follow the name.
 */
const recording = /\/src\/(app\/diagnostics|runtime\/request-log)/
const measuredSeconds = 10

/** What the window writes down all the time, so that a report can tell of it: while somebody types and an answer streams. */
export async function figures(): Promise<Figure[]> {
  // Only there each file of ours keeps its name, by which the profile tells what the time went to.
  const server = await startDevelopmentServer(await findFreePort())
  const browser = await chromium.launch({ executablePath: findChromium() ?? undefined, args: withoutOwnPages })
  try {
    while (!(await fetch(`${server.address}/api/opencode/health?wait=30000`)).ok) await wait(200)
    await openProject(server.address)
    const agent = connectAgent(server.address, benchProject)
    const session = await agent.createSession({ title: 'Written down', model: 'steady' })
    const page = await browser.newPage()
    await page.goto(`${server.address}/?session=${session}`)
    const prompt = page.getByRole('textbox', { name: 'Message', exact: true })
    await prompt.click({ timeout: 120_000 })
    await startStreaming(agent, session)
    const devtools = await page.context().newCDPSession(page)
    await devtools.send('Profiler.enable')
    await devtools.send('Profiler.start')
    await whileTyping(page, () => wait(measuredSeconds * 1000))
    const { own, all } = readProfile((await devtools.send('Profiler.stop')).profile)
    return [
      {
        name: 'Records for reports, a second of typing and reading',
        value: own,
        baseline: all,
        unit: 'ms',
        against: 'all scripts',
        aim: 'at most 1 ms',
      },
    ]
  } finally {
    await browser.close()
    await server.stop()
  }
}

type Profile = {
  nodes: { id: number; callFrame: { url: string; functionName: string }; children?: number[] }[]
  samples?: number[]
  timeDeltas?: number[]
}

/** In ms of each second: what the recording took with all that it called, and what all scripts took. */
function readProfile({ nodes, samples = [], timeDeltas = [] }: Profile): { own: number; all: number } {
  const byId = new Map(nodes.map((node) => [node.id, node]))
  const isOwn = new Set<number>()
  // Being inside is handed down the call tree: a helper from another file counts as own when
  // recording code called it. The same helper called from elsewhere has a node of its own and
  // stays out.
  const mark = (id: number, isInside: boolean) => {
    const node = byId.get(id)!
    const isRecording = isInside || recording.test(node.callFrame.url)
    if (isRecording) isOwn.add(id)
    node.children?.forEach((child) => mark(child, isRecording))
  }
  mark(nodes[0]!.id, false)
  const idle = new Set(nodes.filter(({ callFrame }) => ['(idle)', '(program)'].includes(callFrame.functionName)).map(({ id }) => id))
  const timeOf = (isCounted: (id: number) => boolean) => {
    // Deltas are in microseconds and pair with the samples by index. A sum of 50,000 over the ten
    // seconds gives 50,000 / 1000 / 10 = 5 ms a second.
    const time = samples.reduce((sum, id, index) => sum + (isCounted(id) ? (timeDeltas[index] ?? 0) : 0), 0)
    return time / 1000 / measuredSeconds
  }
  return { own: timeOf((id) => isOwn.has(id)), all: timeOf((id) => !idle.has(id)) }
}

async function findFreePort(): Promise<number> {
  // Port 0 lets the system choose. The probe lets go of the port again so that the server can take
  // it.
  const probe = createServer().listen(0, '127.0.0.1')
  await once(probe, 'listening')
  const { port } = probe.address() as { port: number }
  probe.close()
  return port
}
