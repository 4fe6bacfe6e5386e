/*
 * Joins the result of `shellArguments` with node-pty's own function for Windows command lines,
 * since only the joined line shows whether quotes survive.
 */
import { createRequire } from 'node:module'
import { afterEach, expect, it, vi } from 'vitest'
import { shellArguments } from './shells'

type WindowsAgent = { argsToCommandLine(file: string, options: string[] | string): string }
const { argsToCommandLine } = createRequire(import.meta.url)('@lydell/node-pty/windowsPtyAgent.js') as WindowsAgent

afterEach(() => vi.unstubAllGlobals())

it('leaves the quotes of a command to the Command Prompt as they are', () => {
  // Enough after the import: `shellArguments` reads the platform at each call.
  vi.stubGlobal('process', { ...process, platform: 'win32' })
  const options = shellArguments('cmd.exe', { command: 'make "my page"' })
  expect(argsToCommandLine('cmd.exe', options)).toBe('cmd.exe /d /s /c "make "my page""')
})
