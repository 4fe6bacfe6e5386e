import { z } from 'zod'
import { type CreateTerminal, type TerminalInfo, terminalCommandsSchema, terminalListSchema, terminalSchema } from '../../contract/terminal'
import { callServer } from '../../runtime/call-server'
import { useUIStore } from '../../shell/ui-store'
import { selectCurrentTheme, useThemeStore } from '../../theme/theme-store'

// Each call rejects with the server's words.

/** The size of the terminal seen last: one that begins out of sight will most likely be seen in the same place. */
export const usualSize = { cols: 80, rows: 24 }

/** With the shell that the user has chosen, for the colours that they see. */
export function createTerminal(wanted: Omit<CreateTerminal, 'shell' | 'isLoginShell' | 'background'>): Promise<TerminalInfo> {
  const { terminalShell: shell, terminalLoginShells } = useUIStore.getState()
  const { variant: background } = selectCurrentTheme(useThemeStore.getState()).metadata
  const body: CreateTerminal = { ...wanted, shell, isLoginShell: terminalLoginShells.includes(shell), background }
  return callServer('/api/terminal', terminalSchema, { method: 'POST', body })
}

/** What runs in a folder, or in all, and how each project action's last run there ended. */
export async function listTerminals(cwd?: string): Promise<TerminalInfo[]> {
  const { terminals } = await callServer('/api/terminal', terminalListSchema, { query: { cwd } })
  return terminals.flatMap((terminal) => terminalSchema.safeParse(terminal).data ?? [])
}

/** Names what would end with a terminal, with those in and below a folder, or with all. */
export async function listTerminalCommands(query: { id?: string; below?: string } = {}): Promise<string[]> {
  const answer = await callServer('/api/terminal/commands', terminalCommandsSchema, { query })
  return answer.commands
}

export async function endTerminal(id: string): Promise<void> {
  await callServer(`/api/terminal/${id}`, z.unknown(), { method: 'DELETE' })
}

/** Resolves when the command has ended. */
export async function stopTerminal(id: string): Promise<void> {
  await callServer(`/api/terminal/${id}/stop`, z.unknown(), { method: 'POST' })
}

/** Says that a window is still there for the terminals, also for those it doesn't show. */
export async function touchTerminals(): Promise<void> {
  await callServer('/api/terminal/touch', z.unknown(), { method: 'POST' })
}

export function newTerminalId(): string {
  return [...crypto.getRandomValues(new Uint8Array(16))].map((byte) => byte.toString(16).padStart(2, '0')).join('')
}
