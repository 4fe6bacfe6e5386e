import { join } from 'node:path'
import { isSettingKey, isSettingValue, settings } from '../../src/contract/settings'
import { oneAtATime } from '../../src/lib/in-turn'
import { HttpFailure } from '../http/failure'
import type { Log } from '../log'
import { JsonFile } from '../storage/json-file'
import { hashPassword, matchesPassword } from './password-hash'

type Values = Readonly<Record<string, unknown>>

/** A function gets what is stored when its turn has come: a change that builds on that must not undo another one. */
type SettingsPatch = Record<string, unknown> | ((stored: Readonly<Record<string, unknown>>) => Record<string, unknown>)

export type SettingsFile = {
  /** The stored keys as they are, without computed ones. */
  read(): Readonly<Record<string, unknown>>
  /** Replaces the sent keys, writes the file, then tells the listeners. */
  change(patch: SettingsPatch): Promise<void>
  onChange(listener: (changedKeys: ReadonlySet<string>) => void): () => void
}

/** The settings record on disk. It also keeps keys that this version does not know: another one may have written them. */
export async function openSettingsFile(dataDirectory: string, log: Log): Promise<SettingsFile> {
  const file = await JsonFile.open<Values>(join(dataDirectory, 'settings.json'), {}, readValues)
  const listeners = new Set<(changedKeys: ReadonlySet<string>) => void>()
  let stored = file.value
  const inTurn = oneAtATime()

  async function apply(patch: Values): Promise<void> {
    const next = { ...stored, ...(await toStoredForm(patch, stored)) }
    const changedKeys = new Set(Object.keys(patch).filter((key) => !isSame(stored[key], next[key])))
    if (changedKeys.size === 0) return
    file.value = next
    await file.save()
    stored = next
    for (const listener of listeners) {
      try {
        listener(changedKeys)
      } catch (error) {
        log.warn('settings', 'A change of the settings could not be carried out', error)
      }
    }
  }

  return {
    read: () => stored,
    change(patch) {
      return inTurn(() => {
        const saveable = withoutComputed(typeof patch === 'function' ? patch(stored) : patch)
        refuseWrongForms(saveable)
        return apply(saveable)
      })
    },
    onChange(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
}

function readValues(raw: unknown): Values {
  if (typeof raw !== 'object' || raw === null || Array.isArray(raw)) throw new Error('The settings are not an object.')
  return raw as Values
}

function withoutComputed(patch: Values): Values {
  return Object.fromEntries(Object.entries(patch).filter(([key]) => !isSettingKey(key) || settings[key].kind !== 'computed'))
}

function refuseWrongForms(patch: Values): void {
  for (const [key, value] of Object.entries(patch)) {
    if (!isSettingKey(key) || isSettingValue(key, value)) continue
    throw new HttpFailure(400, `The setting "${key}" has a value of the wrong form.`)
  }
}

/** The password is kept as a hash only; an empty one removes it. The same one again is no new one: that would sign everybody out. */
async function toStoredForm(patch: Values, { desktopUiPassword: held }: Values): Promise<Values> {
  const password = patch.desktopUiPassword
  if (typeof password !== 'string') return patch
  const isSame = typeof held === 'string' && (await matchesPassword(password, held))
  return { ...patch, desktopUiPassword: password === '' ? undefined : isSame ? held : await hashPassword(password) }
}

function isSame(left: unknown, right: unknown): boolean {
  return JSON.stringify(left) === JSON.stringify(right)
}
