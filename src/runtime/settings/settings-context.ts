import { getRuntimeKey } from '../endpoint'

/**
 * The server a step belongs to. Beside its key it counts the changes of server: a window that left a server and came
 * back must not take an answer from before. Announcing the same server again, by another way to it, changes nothing.
 */
export type SettingsSyncContext = { runtimeKey: string; generation: number }

let generation = 0

export function captureSettingsContext(): SettingsSyncContext {
  return { runtimeKey: getRuntimeKey(), generation }
}

export function isSameSettingsContext(left: SettingsSyncContext, right: SettingsSyncContext): boolean {
  return left.runtimeKey === right.runtimeKey && left.generation === right.generation
}

export function isCurrentSettingsContext(context: SettingsSyncContext): boolean {
  return isSameSettingsContext(context, captureSettingsContext())
}

export function endSettingsGeneration(): void {
  generation += 1
}
