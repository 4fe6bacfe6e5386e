import type { Dirent } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { git } from './git'

const mostFiles = 100_000
const skippedFolders = new Set(['.git', 'node_modules'])

/** All files below a folder, relative and with "/", without those that git ignores. */
export async function listFiles(directory: string, signal?: AbortSignal): Promise<string[]> {
  const list = (...kinds: string[]) => git(directory, ['ls-files', ...kinds, '--exclude-standard', '-z'], signal)
  const [known, created, deleted] = await Promise.all([list('--recurse-submodules'), list('--others'), list('--deleted')])
  if (known.code === 0) {
    const gone = new Set(deleted.stdout.split('\0'))
    return [...new Set(`${known.stdout}${created.stdout}`.split('\0'))].filter((path) => path && !gone.has(path)).sort()
  }
  return (await walk(directory, signal)).sort()
}

async function walk(directory: string, signal?: AbortSignal): Promise<string[]> {
  const files: string[] = []
  const waiting = ['']
  while (waiting.length > 0 && files.length < mostFiles) {
    signal?.throwIfAborted()
    const folder = waiting.pop()!
    // A folder that cannot be read has no files for us.
    const entries: Dirent[] = await readdir(join(directory, folder), { withFileTypes: true }).catch(() => [])
    for (const entry of entries) {
      const path = folder ? `${folder}/${entry.name}` : entry.name
      if (entry.isFile()) files.push(path)
      else if (entry.isDirectory() && !skippedFolders.has(entry.name)) waiting.push(path)
    }
  }
  return files
}

/** Turns a pattern with `*`, `**`, `?`, `[abc]` and `{a,b}` into a test for relative paths. */
export function globMatcher(pattern: string): (path: string) => boolean {
  const wanted = pattern.replace(/^\.\//, '')
  // Without a folder in it, a pattern is about names at any depth.
  const tests = expandBraces(wanted.includes('/') ? wanted : `**/${wanted}`).map((one) => new RegExp(`^${globSource(one)}$`))
  return (path) => tests.some((test) => test.test(path))
}

export function expandBraces(pattern: string): string[] {
  const group = /\{([^{}]*,[^{}]*)\}/.exec(pattern)
  if (!group) return [pattern]
  return group[1]!.split(',').flatMap((choice) => expandBraces(pattern.replace(group[0], () => choice)))
}

function globSource(pattern: string): string {
  return pattern.replace(/\*\*\/|\*\*|\*|\?|\[!?[^\]/]+\]|[\\^$+.()|{}[\]]/g, (token) => {
    if (token === '**/') return '(?:[^/]+/)*'
    if (token === '**') return '.*'
    if (token === '*') return '[^/]*'
    if (token === '?') return '[^/]'
    if (token.length > 1) return `[${token.slice(1, -1).replace(/^!/, '^').replace(/[\\[]/g, '\\$&')}]`
    return `\\${token}`
  })
}
