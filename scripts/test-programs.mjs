import { spawnSync } from 'node:child_process'
import { run } from './run.mjs'

// Gets what some tests need besides Node.js, where that can be had: containers for isolated spaces, and large files in git. Without it they
// are skipped.

const isThere = (program) => spawnSync(program, ['--version']).status === 0

const programs = ['podman', 'runc', 'git-lfs'].filter((program) => !isThere(program))
if (programs.length > 0 && process.getuid?.() === 0 && isThere('apt-get')) {
  console.log(`Installing ${programs.join(', ')} ...`)
  const env = { DEBIAN_FRONTEND: 'noninteractive' }
  await run('apt-get', ['update', '-qq'], { env })
  await run('apt-get', ['install', '-y', '-qq', '--no-install-recommends', ...programs], { env, quiet: true })
}
