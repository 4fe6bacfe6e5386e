/*
 * Plays one long round trip against a real server and the OpenCode program behind it: agents and
 * commands are changed over HTTP, OpenCode is made to start anew, and its own lists are read back.
 * All files lie below one temporary home. The steps build on each other, so the checks after the
 * restart hold only for the changes made before it.
 */
import { mkdir, mkdtemp, realpath, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { eventStreamPath } from '../../src/contract/opencode'
import { readEnvironment } from '../environment'
import { startServer } from '../start'

test('what is saved here is what OpenCode works with, also after it has started anew', async () => {
  // The temporary folder itself can lie behind a link, as on macOS, and `realpath` leaves one
  // spelling of the path for all that follows.
  const home = await realpath(await mkdtemp(join(tmpdir(), 'morvalen-round-')))
  // A copy, since `process.env` is changed in place on the next line.
  const before = { ...process.env }
  Object.assign(process.env, { HOME: home, USERPROFILE: home, XDG_CONFIG_HOME: join(home, 'config') })
  const project = join(home, 'project')
  await mkdir(project)
  const environment = { ...readEnvironment({ PORT: '0', MORVALEN_DATA_DIR: join(home, 'data') }), workingDirectory: project }
  const { address, close } = await startServer(environment, { info: () => {}, warn: () => {} })
  try {
    const call = async (method: string, path: string, body?: object) => {
      const headers = { 'content-type': 'application/json', 'x-opencode-directory': project }
      const response = await fetch(address + path, { method, headers, body: body && JSON.stringify(body) })
      return response.json()
    }
    // OpenCode starts as a program of its own, which takes long on a busy machine.
    const waitForOpenCode = () => {
      return expect.poll(() => call('GET', '/api/opencode/health?wait=20000'), { timeout: 120_000 }).toEqual({ healthy: true })
    }
    const list = async (kind: string): Promise<{ name: string }[]> => (await call('GET', `/api/${kind}`)).data
    await waitForOpenCode()
    expect((await list('agent')).map(({ name }) => name)).toContain('plan')

    // Opened before the agent is made, so that the event about it can't be missed.
    const events = await fetch(address + eventStreamPath)
    const agent = { mode: 'subagent', description: 'Bakes', system: 'Bake.', scope: 'project' }
    expect(await call('POST', '/api/config/agents/kitchen%2Fbaker', agent)).toEqual({})
    expect(await list('agent')).toContainEqual(expect.objectContaining({ name: 'kitchen/baker', system: 'Bake.', mode: 'subagent' }))
    // OpenCode says so itself, or else the server does a moment later.
    let heard = ''
    // The pieces are joined because the name of the event may be split between two of them.
    for await (const piece of events.body!.pipeThrough(new TextDecoderStream())) {
      heard += piece
      if (heard.includes('"agent.updated"')) break
    }

    expect(await call('PATCH', '/api/config/agents/plan', { disabled: true })).toEqual({})
    expect(await call('PATCH', '/api/config/commands/review', { description: 'Ours' })).toEqual({
      error: expect.stringContaining('Write what'),
    })
    expect(await call('PATCH', '/api/config/commands/review', { description: 'Ours', template: 'Look at $ARGUMENTS' })).toEqual({})
    expect(await call('POST', '/api/config/reload')).toEqual({ requiresReload: true })
    // The old process must no longer count as healthy, or the wait below would end at once and the
    // lists could still be those from before the restart.
    expect(await call('GET', '/api/opencode/health')).not.toEqual({ healthy: true })
    await waitForOpenCode()

    expect((await list('agent')).map(({ name }) => name)).not.toContain('plan')
    expect(await list('command')).toContainEqual({ name: 'review', description: 'Ours' })
    // Both changes are taken back without another reload, and the next list has to show `plan`
    // again.
    await call('PATCH', '/api/config/agents/plan', { disabled: null })
    await call('DELETE', '/api/config/commands/review')
    expect((await list('agent')).map(({ name }) => name)).toContain('plan')
    expect(await call('DELETE', '/api/config/agents/plan', {})).toEqual({ error: '"plan" is a built-in agent and not deletable.' })
    const request = { system: 'Write a title.', prompt: 'Mend the oven.' }
    expect(await call('POST', '/api/small-model/generate', request)).toEqual({ text: 'Mend the oven' })
  } finally {
    // The server goes before its folder, as it could still be writing there.
    await close()
    process.env = before
    await rm(home, { recursive: true, force: true, maxRetries: 5 })
  }
}, 300_000)
