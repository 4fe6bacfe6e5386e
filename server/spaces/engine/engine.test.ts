/*
 * Checks how names of machines, failures of ssh and the output of engines are understood, mostly
 * without a real engine: small shell scripts found through PATH take the place of `docker`,
 * `podman` and `ssh`. The last group takes real containers from creation to removal, and is
 * skipped where Podman is missing. Stubbed variables are undone after each test, so each one that
 * looks for an engine has to set its own first.
 */
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeAll, afterAll, describe, expect, test, vi } from 'vitest'
import {
  containerOf,
  createContainer,
  describeContainer,
  listOwnContainers,
  readContainerState,
  readLastStart,
  removeContainer,
} from '../containers'
import { hasDockerProgram, hasPodman, openTestEngine, withoutPodman } from '../test-engine'
import { Engine } from './engine'
import { findMachineFailure, machineArguments, readMachine } from './machine'

afterEach(() => vi.unstubAllEnvs())

// Blanks around a name are cut off, but a blank or `;` within it makes it null. So does a host
// that begins with a dash, because ssh takes words of that form for options.
test.each([
  ['workshop', 'workshop'],
  [' ada@workshop ', 'ada@workshop'],
  ['ada@workshop:2222', 'ada@workshop:2222'],
  ['ssh://ada@[::1]:22', 'ssh://ada@[::1]:22'],
  ['-oProxyCommand=x', null],
  ['ada@-oProxyCommand=x', null],
  ['workshop ls', null],
  ['work;ls', null],
  ['', null],
])('%j names the machine %j', (text, machine) => expect(readMachine(text)).toBe(machine))

// On the other side, ssh hands its words to a shell as one line, so each is put in single quotes,
// where `$HOME` and backticks stay plain text. The quote in `it's` closes the string, adds an
// escaped quote and opens it again: `'it'\''s`. The port is split off the name, and `--` ends the
// options before the host.
test('the shell of another machine gets the words as they are', () => {
  const words = machineArguments('ada@workshop:2222', ['podman', 'exec', "it's $HOME; `ls`"], false)
  expect(words.slice(-4)).toEqual(['2222', '--', 'ada@workshop', expect.stringContaining(` 'podman' 'exec' 'it'\\''s $HOME; \`ls\`'`)])
})

const result = { isFine: false, isMissing: false, output: '' }
// When ssh itself fails it ends with 255, and otherwise with the code of the command it ran. So
// 125 comes from an engine that was reached, and is no failure of the machine. An end without a
// code or a message counts as unreachable.
test.each([
  [
    {
      code: 255,
      messages: 'No ED25519 host key is known for workshop and you have requested strict checking.\nHost key verification failed.\n',
    },
    'machine_unknown',
  ],
  [{ code: 255, messages: 'ssh: connect to host workshop port 22: Connection refused\n' }, 'machine_unreachable'],
  [{ code: null, messages: '' }, 'machine_unreachable'],
  [{ code: 125, messages: 'Error: no such container' }, undefined],
])('%j of ssh means %s', (end, code) => expect(findMachineFailure('workshop', { ...result, ...end })?.code).toBe(code))

describe('what engines print', () => {
  let folder: string
  beforeAll(() => void (folder = mkdtempSync(join(tmpdir(), 'morvalen-prints-'))))
  afterAll(() => rmSync(folder, { recursive: true, force: true }))

  /** Puts programs in the place of the engines that print this. */
  async function findPrinting(texts: Partial<Record<'docker' | 'podman', string>>, output = ''): Promise<Engine> {
    // One test calls this several times, and a `docker` from the call before would still be found.
    rmSync(join(folder, 'bin'), { recursive: true, force: true })
    mkdirSync(join(folder, 'bin'))
    for (const [name, script] of Object.entries(texts)) {
      // Answers `version` and `info` with the given script, and whatever else is asked with
      // `PRINTED`, to which `printf '%s'` adds nothing.
      writeFileSync(join(folder, 'bin', name), `#!/bin/sh\ncase "$1" in version|info) ${script};; *) printf '%s' "$PRINTED";; esac\n`)
      chmodSync(join(folder, 'bin', name), 0o755)
    }
    // Replaces PATH as a whole, so that no engine installed here is found. The scripts can do
    // without it: they name their shell by its full path and use only what is built into it.
    vi.stubEnv('PATH', join(folder, 'bin'))
    vi.stubEnv('PRINTED', output)
    return Engine.find(null)
  }
  const dead = 'echo "Cannot connect to the Docker daemon at unix:///var/run/docker.sock. Is the docker daemon running?" >&2; exit 1'

  test('the engine that answers is taken, and else its own words say why not', async () => {
    // Docker wins when both answer. Podman's turn comes when Docker is there but dead, and only
    // when none answers does the search reject.
    expect(await findPrinting({ docker: 'echo 28.2.2', podman: 'echo 5.0.0' })).toMatchObject({ program: 'docker', version: '28.2.2' })
    expect(await findPrinting({ docker: dead, podman: 'echo 5.0.0' })).toMatchObject({ program: 'podman', version: '5.0.0' })
    await expect(findPrinting({ docker: dead })).rejects.toThrow(/does not answer. Cannot connect to the Docker daemon/)
    await expect(findPrinting({})).rejects.toThrow('Isolated spaces need Docker or Podman on this machine.')
  })

  // The state is read from the line that begins with the exact name and a blank, as an engine's
  // name filter also lets through names that merely contain it. Hence `morvalen-s-12` and
  // `old-morvalen-s-1` together give null. A container that was created but never started counts
  // as exited.
  test.each([
    ['morvalen-s-1 Up 3 minutes', 'running'],
    ['morvalen-s-1 Up Less than a second', 'running'],
    ['morvalen-s-1 Up 3 minutes (Paused)', 'running'],
    ['morvalen-s-1 Up 2 hours (healthy)', 'running'],
    ['morvalen-s-1 Exited (137) 5 seconds ago', 'exited'],
    ['morvalen-s-1 Created', 'exited'],
    ['morvalen-s-1 Created 3 minutes ago', 'exited'],
    ['morvalen-s-12 Up 3 minutes\nold-morvalen-s-1 Up 3 minutes', null],
    ['', null],
  ])('%j is a container that is %s', async (listed, state) => {
    expect(await readContainerState(await findPrinting({ docker: 'echo 28' }, listed), 's-1')).toBe(state)
  })
})

test.skipIf(process.platform === 'win32')('what is copied to another machine ends with its last file', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'morvalen-sent-'))
  const [ssh, files, received] = ['ssh', 'files', 'received'].map((name) => join(folder, name)) as [string, string, string]
  // Plays the machine at the other end: it tells a version when asked for one, and otherwise
  // stores its input, which is the archive.
  writeFileSync(ssh, `#!/bin/sh\ncase "$*" in *version*) echo 28.2.2;; *) cat > '${received}';; esac\n`, { mode: 0o755 })
  mkdirSync(files)
  writeFileSync(join(files, 'copied'), 'from outside')
  // The usual PATH stays behind the folder, because the script needs `cat`.
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
  await (await Engine.find('workshop', ['docker'])).copyInto('container', files, '/')
  const archive = readFileSync(received)
  rmSync(folder, { recursive: true })
  // Twenty blocks of 512 bytes make the 10,240 below, the record size to which tar pads by
  // default.
  expect(archive.includes('from outside')).toBe(true)
  // Tar would fill it up to this.
  expect(archive.length).toBeLessThan(10_240)
})

describe.skipIf(!hasPodman)(`the life of a container${withoutPodman}`, { timeout: 120_000 }, () => {
  let engine: ReturnType<typeof openTestEngine>
  beforeAll(() => void (engine = openTestEngine({ hasSocket: hasDockerProgram })), 120_000)
  afterAll(() => engine.close())

  test.each(hasDockerProgram ? (['docker', 'podman'] as const) : (['podman'] as const))('as %s has it', async (program) => {
    for (const [name, value] of Object.entries(engine.variables)) vi.stubEnv(name, value)
    // Tries again until the engine answers, for at most 20 seconds.
    const used = await vi.waitFor(() => Engine.find(null, [program]), { timeout: 20_000 })
    expect(used).toMatchObject({ program, version: expect.stringMatching(/^\d+\./) })
    expect(await used.readMemory()).toBeGreaterThan(0)
    // The quotes and the curly apostrophe have to survive the label and the JSON in which
    // `describeContainer` reads it back.
    await createContainer(used, 's-1', { image: engine.variables.MORVALEN_SPACE_IMAGE, serverId: 'ours', name: 'Ada’s "try"' })
    // Belongs to another server, so it must be absent from the list of `ours` and outlast the
    // removal of `s-1`.
    await createContainer(used, 's-2', { image: engine.variables.MORVALEN_SPACE_IMAGE, serverId: 'theirs', name: 'Other' })
    const folder = mkdtempSync(join(tmpdir(), 'morvalen-copied-'))
    writeFileSync(join(folder, 'copied'), 'from outside')
    // Copied before the first start, as a project is; `cat` shows after the start that the file is
    // there.
    await used.copyInto(containerOf('s-1'), folder, '/')
    rmSync(folder, { recursive: true })
    expect(await readContainerState(used, 's-1')).toBe('exited')
    await used.run(['start', containerOf('s-1')])
    expect([await readContainerState(used, 's-1'), await used.run(['exec', containerOf('s-1'), 'cat', '/copied'])]).toEqual([
      'running',
      'from outside',
    ])
    // Five bytes go in and come back, within the ten allowed.
    expect((await used.read(containerOf('s-1'), ['cat'], { input: 'bytes', most: 10 })).toString()).toBe('bytes')
    await expect(used.run(['start', 'nobody'])).rejects.toThrow(/^no such container|no container with name/i)
    expect(Number(await used.run(['image', 'inspect', '--format', '{{.Size}}', engine.variables.MORVALEN_SPACE_IMAGE]))).toBeGreaterThan(
      1000,
    )
    // The size of what was written on top of the image, above zero since `/copied` was added.
    expect(Number(await used.run(['container', 'inspect', '--size', '--format', '{{.SizeRw}}', containerOf('s-1')]))).toBeGreaterThan(0)
    await used.run(['stop', '-t', '5', containerOf('s-1')])
    expect(await readContainerState(used, 's-1')).toBe('exited')
    expect(await listOwnContainers(used, 'ours')).toEqual(['s-1'])
    expect(await describeContainer(used, 's-1')).toMatchObject({ id: 's-1', name: 'Ada’s "try"', createdAt: expect.stringMatching(/^20/) })
    // The time of the last start can still be read after the container has stopped.
    expect(await readLastStart(used, 's-1')).toMatch(/^20/)
    await removeContainer(used, 's-1')
    expect([await readContainerState(used, 's-1'), await readContainerState(used, 's-2')]).toEqual([null, 'exited'])
    await removeContainer(used, 's-2')
    // Removing what is already gone must not reject: `removeContainer` only insists that no such
    // container is left.
    await removeContainer(used, 's-2')
  })
})
