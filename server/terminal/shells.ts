import { userInfo } from 'node:os'
import { basename } from 'node:path'
import type { ShellInfo } from '../../src/contract/terminal'
import { findProgram, isProgram } from '../processes/find-program'

type Shell = ShellInfo & { path: string }

const names: Record<string, string> =
  process.platform === 'win32'
    ? { pwsh: 'PowerShell', powershell: 'Windows PowerShell', cmd: 'Command Prompt' }
    : { bash: 'Bash', zsh: 'Zsh', fish: 'Fish' }

/** The known shells that are installed. */
export function listShells(): Shell[] {
  return Object.entries(names).flatMap(([id, name]) => {
    const path = findProgram(id)
    return path ? [{ id, name, path }] : []
  })
}

/** The chosen shell; the user's own when it is "auto" or not installed. */
export function findShell(id: string): string {
  const chosen = listShells().find((shell) => shell.id === id)?.path
  if (chosen) return chosen
  if (process.platform === 'win32') return process.env.COMSPEC ?? 'cmd.exe'
  return [process.env.SHELL, readLoginShell()].find((path) => path && isProgram(path)) ?? '/bin/sh'
}

function readLoginShell(): string | null {
  try {
    return userInfo().shell
  } catch {
    // This user is in no list, as in some containers.
    return null
  }
}

/** A text is the rest of the command line as it stands. */
export function shellArguments(
  shell: string,
  { isLoginShell = false, command }: { isLoginShell?: boolean; command?: string },
): string[] | string {
  if (process.platform === 'win32') {
    if (command === undefined) return []
    // In a list, quotes of the command would get backslashes, which this shell hands on to the program.
    return /cmd(\.exe)?$/i.test(basename(shell)) ? `/d /s /c "${command}"` : ['-Command', command]
  }
  return [...(isLoginShell ? ['-l'] : []), ...(command === undefined ? [] : ['-c', command])]
}
