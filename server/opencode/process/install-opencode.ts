import { join } from 'node:path'
import { HttpFailure } from '../../http/failure'
import { findProgram } from '../../processes/find-program'
import { runProgram } from '../../processes/run-program'
import type { Environment } from '../../services'

const isWindows = process.platform === 'win32'
const longestInstallation = 10 * 60_000

// On Windows npm is a script, which only a shell can start.
const runNpm = (...args: string[]) => runProgram('npm', args, { longest: longestInstallation, shell: isWindows })

/** Not in place of one that somebody else has chosen or started. */
export function canInstallOpenCode({ openCodeUrl, fixedProgram }: Pick<Environment, 'openCodeUrl' | 'fixedProgram'>): boolean {
  return openCodeUrl === null && fixedProgram === null && (isWindows || findProgram('npm') !== undefined)
}

/** The newest one, for all of this user's programs. Answers where it lies. */
export async function installOpenCode(): Promise<string> {
  const { isFine, messages } = await runNpm('install', '--global', '@opencode/cli')
  if (!isFine) throw new HttpFailure(502, `OpenCode could not be installed. ${lastWords(messages)}`.trim())
  // Another one may come first in the PATH.
  const folder = (await runNpm('prefix', '--global')).output.trim()
  return isWindows ? join(folder, 'opencode.cmd') : join(folder, 'bin', 'opencode')
}

/** Without the lines that say where npm keeps its records. */
function lastWords(messages: string): string {
  const lines = messages.split('\n').map((line) => line.replace(/^npm (error|ERR!) ?/, '').trim())
  return lines.filter((line) => line && !/complete log|_logs/.test(line)).slice(0, 3).join(' ')
}
