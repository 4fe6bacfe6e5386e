import { oneAtATime } from '../../src/lib/in-turn'
import type { Environment } from '../environment'
import { hashPassword, matchesPassword } from '../settings/password-hash'
import type { SettingsFile } from '../settings/settings-file'

export type InterfacePassword = {
  /** The hash it is kept as: another one means another password. Null: there is none. */
  hash(): string | null
  matches(password: string): Promise<boolean>
}

/** The password from the environment, else that of the settings. `lastHash` is what the one from the environment was kept as before. */
export async function readInterfacePassword(
  { uiPassword }: Pick<Environment, 'uiPassword'>,
  settings: Pick<SettingsFile, 'read'>,
  lastHash: string | null,
): Promise<InterfacePassword> {
  const isSame = uiPassword !== null && lastHash !== null && (await matchesPassword(uiPassword, lastHash))
  const fixed = uiPassword === null ? null : isSame ? lastHash : await hashPassword(uiPassword)
  // Each guess takes much memory and time, and strangers decide how many arrive together.
  const inTurn = oneAtATime()
  const hash = () => {
    const stored = fixed ?? settings.read().desktopUiPassword
    return typeof stored === 'string' && stored !== '' ? stored : null
  }
  return { hash, matches: (password) => inTurn(() => matchesPassword(password, hash() ?? '')) }
}
