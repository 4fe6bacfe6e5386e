import { z } from 'zod'
import { invokeDesktopCommand } from '../../runtime/desktop-bridge'

// What the desktop shell keeps itself, and carries out at once. Null: it doesn't know such a thing here, or has failed.

async function askShell<Schema extends z.ZodType>(
  command: string,
  schema: Schema,
  args?: Record<string, unknown>,
): Promise<z.output<Schema> | null> {
  const answer = await invokeDesktopCommand(`desktop_${command}`, args).catch(
    (error: unknown) => void console.warn(`The desktop shell failed at ${command}:`, error),
  )
  return schema.safeParse(answer).data ?? null
}

export const shellSwitches = ['launch_at_login', 'minimize_to_tray', 'keep_awake'] as const
export type ShellSwitch = (typeof shellSwitches)[number]

const switchStatus = z.object({ supported: z.literal(true), enabled: z.boolean() })

export const readShellSwitch = (name: ShellSwitch) => askShell(`get_${name}`, switchStatus)
export const changeShellSwitch = (name: ShellSwitch, enabled: boolean) => askShell(`set_${name}`, switchStatus, { enabled })

const globalShortcut = z.object({
  supported: z.literal(true),
  combo: z.string().nullable(),
  /** The system has given the keys to the shell. */
  active: z.boolean(),
  error: z.literal('unsupported-combo').optional(),
})
export type GlobalShortcut = z.output<typeof globalShortcut>

export const getMiniChatGlobalShortcut = () => askShell('get_mini_chat_global_shortcut', globalShortcut)
export const setMiniChatGlobalShortcut = (combo: string | null) => askShell('set_mini_chat_global_shortcut', globalShortcut, { combo })

const quakeMode = globalShortcut.extend({
  enabled: z.boolean(),
  /** What the user has chosen. Null: the shell's own keys. */
  storedCombo: z.string().nullable(),
  /** Of the screen. */
  heightFraction: z.number().default(1),
})
export type QuakeMode = z.output<typeof quakeMode>
export type QuakeModeChange = { enabled: boolean } | { combo: string | null } | { heightFraction: number }

export const getQuakeMode = () => askShell('get_quake_mode', quakeMode)
export const setQuakeMode = (change: QuakeModeChange) => askShell('set_quake_mode', quakeMode, change)
