/*
 * Spends a long day in one browser window and compares what window and server hold after the first
 * rounds with what they hold after many more, so that growth shows as a difference. `figures` sets
 * up a speech service, a workspace and a browser with a recording for a microphone, and `work`
 * takes the window through the chosen rooms. `workUntil` ends both stretches alike, with the same
 * sessions visited and the same pauses, or its two readings could not be compared. At last it
 * counts the processes that outlive the server.
 */
import { chromium } from '@playwright/test'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { importLongSession } from '../e2e/long-session'
import { hearNumbers, recordNumbers } from '../e2e/spoken-numbers'
import { git, startWorkspace, type Workspace } from '../e2e/workspace'
import { findChromium, withoutOwnPages } from '../scripts/chromium.mjs'
import { openSpeechService } from '../server/voice/test-speech-service'
import { projectIdForPath } from '../src/contract/projects'
import { type Day, rooms, untilReady, visitOtherSessions, writeFiles } from './day-rooms'
import type { Figure } from './figure'
import { countTimers, type Holdings, readWindow, ServerHoldings } from './holdings'

/** Until then much is loaded and compiled for the first time. */
const warmUp = 3
/**
 * Rounds after the warm-up. By default rounds 0 to 2 warm up and 3 to 14 follow. An empty `ROUNDS`
 * counts as not set.
 */
const rounds = Number(process.env.ROUNDS || 12)
const idleRequests = 'requests in 20 idle seconds'
/** `ROOMS=git,voice` visits only these, to find out where something is kept. */
const chosen = process.env.ROOMS?.split(',') ?? Object.keys(rooms)

/** A day in one window, from room to room. What window and server hold at the end should be what they held after the first rounds. */
export async function figures(): Promise<Figure[]> {
  const folder = await mkdtemp(join(tmpdir(), 'morvalen-day-'))
  const recording = join(folder, 'numbers.wav')
  recordNumbers(recording, 20)
  const speech = await openSpeechService(({ samples }) => hearNumbers(samples))
  const server = await ServerHoldings.in(folder)
  const workspace = await startWorkspace(server.variables)
  // The browser grants the microphone without asking and plays the recording into it, once and not
  // over and over.
  const microphone = [
    '--use-fake-device-for-media-stream',
    '--use-fake-ui-for-media-stream',
    `--use-file-for-fake-audio-capture=${recording}%noloop`,
  ]
  const browser = await chromium.launch({ executablePath: findChromium() ?? undefined, args: [...withoutOwnPages, ...microphone] })
  try {
    await prepare(workspace, speech.address)
    const page = await browser.newPage({ baseURL: workspace.address, viewport: { width: 1440, height: 900 } })
    page.setDefaultTimeout(60_000)
    // Has to be in place before the first `goto`, so that it runs ahead of the application's
    // scripts.
    await page.addInitScript({ content: countTimers })
    await page.goto(`/?session=${await importLongSession(workspace.agent, 600, 'The long one')}`)
    await untilReady(page)
    const day: Day = { page, workspace, round: 0 }
    let requests = 0
    let latestRequest = 0
    page.on('request', () => {
      requests += 1
      latestRequest = Date.now()
    })
    const workUntil = async (end: number): Promise<Holdings> => {
      // The round is kept in `day`, so the second call goes on at 3 where the first one stopped.
      for (; day.round < end; day.round += 1) for (const name of chosen) await work(name, day)
      await visitOtherSessions(day)
      // Toasts, fades and late saves end first.
      await page.waitForTimeout(10_000)
      // Set back only after the pause, so that the late saves are not counted as idle requests.
      requests = 0
      await page.waitForTimeout(20_000)
      // Kept before the wait below, during which further requests may still raise the counter.
      const idle = { [idleRequests]: requests }
      // Their connections stay open for some seconds.
      while (Date.now() - latestRequest < 10_000) await page.waitForTimeout(1_000)
      const holdings = { ...idle, ...(await readWindow(page)), ...(await server.read()) }
      // Held up by the count, both ends may still think a connection open that the other has closed.
      await page.waitForTimeout(10_000)
      return holdings
    }
    const first = await workUntil(warmUp)
    const last = await workUntil(warmUp + rounds)
    // Page and server have to be gone before the processes are counted, since only what remains
    // after a stop is of interest.
    await page.close()
    await workspace.stop()
    const left = {
      name: 'Processes left by a server that was stopped',
      value: (await server.findProcesses()).length,
      baseline: 0,
      unit: '',
      against: 'at most',
    }
    // Takes the names of both readings. What only one of them has counts as 0 in the other, so
    // something new at the end still shows.
    const held = Object.keys({ ...first, ...last }).map((name) => ({
      name: `After ${rounds} more rounds: ${name}`,
      value: last[name] ?? 0,
      baseline: first[name] ?? 0,
      unit: name.startsWith('memory') ? 'MB' : '',
      against: `after ${warmUp}`,
      aim: aimOf(name),
    }))
    return [...held, left]
  } finally {
    await browser.close()
    await workspace.stop()
    speech.close()
    await rm(folder, { recursive: true, force: true })
  }
}

function aimOf(name: string): string | undefined {
  if (name === 'memory' || name.endsWith('compiled code')) return undefined
  // Every 45 seconds the window compares its sessions with the server's.
  if (name === idleRequests) return 'at most 2'
  // React holds the elements of what closed last until that part of the window is drawn again.
  return name === 'nodes' || name === 'listeners' ? 'the same, give or take a closed dialog' : 'the same'
}

async function work(name: string, day: Day): Promise<void> {
  try {
    await rooms[name]!(day)
  } catch (cause) {
    // One picture for each room, in the temporary folder itself, so it outlasts the clearing away
    // of the day's own folder.
    const picture = join(tmpdir(), `morvalen-day-${name}.png`)
    await day.page.screenshot({ path: picture })
    throw new Error(`Round ${day.round} ended in the room "${name}", as ${picture} shows`, { cause })
  }
}

async function prepare({ address, home, project, saveSettings }: Workspace, speechAddress: string): Promise<void> {
  // Rounds count from 0, so none ever types -1, and each edit in the room `files` gives a
  // difference to the commit.
  await writeFile(join(project, 'boats.ts'), 'export const round = -1\n')
  await writeFile(join(project, 'near.svg'), '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="30"/>')
  await writeFiles(join(project, 'src'), 40, 'first')
  await git(project, 'config', 'user.name', 'Mira')
  await git(project, 'config', 'user.email', 'mira@example.org')
  await git(project, 'add', '.')
  await git(project, 'commit', '--message=Boats')
  // Cloned after the commit, so the remote starts with the same files and the same history as the
  // project.
  await git(home, 'clone', '--bare', project, 'remote.git')
  await git(project, 'remote', 'add', 'origin', join(home, 'remote.git'))
  await saveSettings({
    defaultModel: 'demonstration/instant',
    walkthroughModelOverride: 'demonstration/instant',
    sttProvider: 'openai-compatible',
    sttServerUrl: speechAddress,
    voiceProvider: 'openai-compatible',
    openaiCompatibleUrl: speechAddress,
  })
  // The sleep keeps the action running until the room `actions` stops it.
  const count = { id: 'count', name: 'Count', command: 'seq 1000; sleep 1000' }
  const body = JSON.stringify({ projectPath: project, projectActions: [count] })
  const headers = { 'content-type': 'application/json' }
  await fetch(`${address}/api/projects/${projectIdForPath(project)}/config`, { method: 'PUT', headers, body })
}
