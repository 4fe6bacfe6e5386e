import { z } from 'zod'
import { readHostState, writeHostState } from '../test-controls'
import { command, type Command, type Commands } from './command'

// What the shell itself has to set: how it starts, sleeps and is called from other programs.

/** The two commands of something that is on or off. */
function switchCommands(name: string): Record<`desktop_${string}`, Command> {
  const read = () => ({ supported: true, enabled: readHostState<boolean>(name) ?? false })
  return {
    [`desktop_get_${name}`]: command({}, read),
    [`desktop_set_${name}`]: command({ enabled: z.boolean() }, ({ enabled }) => {
      writeHostState(name, enabled)
      return read()
    }),
  }
}

const miniChatShortcut = () => {
  const combo = readHostState<string>('miniChatShortcut')
  return { supported: true, combo, active: combo !== null }
}

type QuakeMode = { enabled: boolean; storedCombo: string | null; heightFraction: number }

const quakeMode = () => {
  const kept = readHostState<QuakeMode>('quakeMode') ?? { enabled: false, storedCombo: null, heightFraction: 0.5 }
  const combo = kept.storedCombo === 'unassigned' ? null : kept.storedCombo
  return { supported: true, ...kept, combo, active: kept.enabled && combo !== null }
}

/** A key without Ctrl, Alt or the like would be taken from every program. */
const isUsable = (combo: string | null) => combo === null || combo === 'unassigned' || combo.includes('+')

const quakeModeChange = z.union([
  z.strictObject({ enabled: z.boolean() }),
  z.strictObject({ combo: z.string().nullable() }),
  z.strictObject({ heightFraction: z.number().positive().max(1) }),
])

export const settingsCommands: Commands = {
  // A browser doesn't know the addresses of its machine.
  desktop_get_lan_address: command({}, () => ({ address: null })),
  ...switchCommands('launch_at_login'),
  ...switchCommands('minimize_to_tray'),
  ...switchCommands('keep_awake'),
  desktop_get_mini_chat_global_shortcut: command({}, miniChatShortcut),
  desktop_set_mini_chat_global_shortcut: command({ combo: z.string().nullable() }, ({ combo }) => {
    if (!isUsable(combo)) return { ...miniChatShortcut(), error: 'unsupported-combo' }
    writeHostState('miniChatShortcut', combo)
    return miniChatShortcut()
  }),
  desktop_get_quake_mode: command({}, quakeMode),
  desktop_set_quake_mode(args) {
    const change = quakeModeChange.parse(args)
    if ('combo' in change && !isUsable(change.combo)) return { ...quakeMode(), error: 'unsupported-combo' }
    const { enabled, storedCombo, heightFraction } = quakeMode()
    const { combo, ...kept } = { combo: storedCombo, enabled, heightFraction, ...change }
    writeHostState('quakeMode', { ...kept, storedCombo: combo } satisfies QuakeMode)
    return quakeMode()
  },
}
