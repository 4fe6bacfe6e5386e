import './node-version.mjs'
import { mkdirSync, readdirSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { installMissing } from './install.mjs'
import { fail, root, runTool } from './run.mjs'

const sources = ['src', 'server', 'public', 'scripts/vite', 'vite.config.ts', 'tsconfig.json', 'package.json', 'package-lock.json']
const stamp = join(root, 'dist', '.built')

/** Builds the program when a source is newer than the last build. */
export async function buildWhenOld() {
  const builtAt = changedAt(stamp)
  const pages = readdirSync(root).filter((name) => name.endsWith('.html'))
  if ([...sources, ...pages].every((name) => newestChange(join(root, name)) < builtAt)) return
  await build()
}

async function build() {
  console.log('Building ...')
  // Taken before the build, so that a file changed meanwhile counts as newer.
  const startedAt = new Date()
  if ((await runTool('vite', 'vite', ['build', '--logLevel', 'warn'])) !== 0) fail('The program could not be built; see above.')
  mkdirSync(join(root, 'dist'), { recursive: true })
  writeFileSync(stamp, '')
  utimesSync(stamp, startedAt, startedAt)
}

/** Folders count too: theirs is the only time that changes when a file is removed. */
function newestChange(path) {
  const own = changedAt(path)
  let entries = []
  try {
    entries = readdirSync(path, { withFileTypes: true })
  } catch {
    return own
  }
  const inner = entries
    .filter((entry) => !entry.name.includes('.test.'))
    .map((entry) => {
      const inside = join(path, entry.name)
      return entry.isDirectory() ? newestChange(inside) : changedAt(inside)
    })
  return Math.max(own, ...inner)
}

function changedAt(path) {
  return statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) {
  await installMissing()
  await build()
}
