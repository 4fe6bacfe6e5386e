import { spawnSync } from 'node:child_process'
import { run } from './run.mjs'

// Gets what the tests of isolated spaces make real containers with, where that can be had. Without it these tests are skipped.

const isThere = (program) => spawnSync(program, ['--version']).status === 0

if (!['podman', 'runc'].every(isThere) && process.getuid?.() === 0 && isThere('apt-get')) {
  console.log('Installing Podman ...')
  const env = { DEBIAN_FRONTEND: 'noninteractive' }
  await run('apt-get', ['update', '-qq'], { env })
  await run('apt-get', ['install', '-y', '-qq', '--no-install-recommends', 'podman', 'runc'], { env, quiet: true })
}
