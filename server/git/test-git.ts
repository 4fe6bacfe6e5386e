/*
 * Runs git for tests in one `sh` that the first call opens and later calls share. Each call writes
 * its command to the file `order`, wakes the shell through one named pipe and blocks until the
 * exit code arrives through the other. What git prints comes back through two files, which the
 * next call overwrites.
 */
import { execFileSync, spawn } from 'node:child_process'
import { closeSync, mkdtempSync, openSync, readFileSync, readSync, rmSync, writeFileSync, writeSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll } from 'vitest'

// For tests. Node.js starts a program as a copy of itself, which takes longer than git's answer. A small shell beside it doesn't.

let shell: ReturnType<typeof openShell> | null = null

afterAll(() => {
  shell?.close()
  shell = null
})

/** Waits for git and answers what it prints. */
export function runTestGit(folder: string, ...args: string[]): string {
  shell ??= openShell()
  const { output, messages, isFine } = shell.run(`cd ${quote(folder)} && exec ${['git', ...args].map(quote).join(' ')}`)
  if (!isFine) throw new Error(`"git ${args.join(' ')}" failed: ${messages}`)
  return output
}

function openShell() {
  const place = mkdtempSync(join(tmpdir(), 'morvalen-shell-'))
  const file = (name: string) => join(place, name)
  execFileSync('mkfifo', [file('begin'), file('end')])
  const script = 'exec <begin >end; while read -r _; do (. ./order) >output 2>messages </dev/null; echo $?; done'
  spawn('sh', ['-c', script], { cwd: place, stdio: 'ignore' }).unref()
  const before = { ...process.env }
  // Opening a pipe waits for its other end, so this order must match `exec <begin >end` in the
  // script. Reversed, both sides would wait forever.
  const [begin, end] = [openSync(file('begin'), 'w'), openSync(file('end'), 'r')]
  const code = Buffer.alloc(8)
  return {
    run(command: string) {
      // The shell still has the environment of its start, so each command first sets or unsets
      // what has changed since.
      const names = Object.keys({ ...before, ...process.env }).filter((name) => process.env[name] !== before[name])
      const variables = names.map((name) =>
        process.env[name] === undefined ? `unset ${name}` : `export ${name}=${quote(process.env[name])}`,
      )
      writeFileSync(file('order'), [...variables, command].join('\n'))
      writeSync(begin, '\n')
      const isFine = code.toString('latin1', 0, readSync(end, code)) === '0\n'
      return { isFine, output: readFileSync(file('output'), 'utf8'), messages: readFileSync(file('messages'), 'utf8') }
    },
    /** The shell ends with the pipe that it reads. */
    close() {
      closeSync(begin)
      closeSync(end)
      rmSync(place, { recursive: true, force: true })
    },
  }
}

/**
 * Turns `it's` into `'it'\''s'`.
 */
const quote = (text: string) => `'${text.replaceAll("'", "'\\''")}'`
