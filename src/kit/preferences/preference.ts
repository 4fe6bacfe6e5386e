import type { SettingKey, SettingValue } from '../../contract/settings'
import type { TranslationKey } from '../../i18n/translate'
import { detectDevice, isVSCodeWebView } from '../../runtime/platform'
import type { SettingsItem } from '../../shell/settings-pages'
import { useUIStore } from '../../shell/ui-store'

// A page of the settings is a table of sections and rows. The rows are drawn from it (preference-card.tsx), and the search
// finds them in it, so that neither can know one that the other doesn't.

type KeyOf<Value> = { [Key in SettingKey]: SettingValue<Key> extends Value ? Key : never }[SettingKey]

type Option<Value> = { value: Value; label: TranslationKey; explanation?: TranslationKey }

type Choice = {
  [Key in KeyOf<string>]: { control: 'choice'; setting: Key; options: readonly Option<SettingValue<Key>>[] }
}[KeyOf<string>]

type Control =
  | { control: 'switch'; setting: KeyOf<boolean> }
  | Choice
  /** `reset`: what the button says that brings back the first value, which it gets as {count}. */
  | { control: 'number'; setting: KeyOf<number>; step?: number; unit?: TranslationKey; reset?: TranslationKey }
  /** The page draws it by itself. */
  | { control: 'own' }

/** Another setting that must have a certain value. */
type Need = { [Key in KeyOf<string>]: { setting: Key; value: SettingValue<Key> } }[KeyOf<string>]

export type Preference = Control & {
  /** "page.name", by which the search and other rooms jump to it. */
  id: string
  label: TranslationKey
  description?: TranslationKey
  /** What people call it that its texts don't say, in English. */
  keywords?: string
  isOffered?: () => boolean
  /** The preference has no effect while this one is off, or has another value. */
  needs?: KeyOf<boolean> | Need
}

export type PreferenceSection = {
  id?: string
  title: TranslationKey
  description?: TranslationKey
  rows: readonly Preference[]
}

/** For what phones don't have: file trees, tabs and wide columns, or an Enter key that sends. */
export const notOnPhone = () => !useUIStore.getState().isMobile
export const onlyOnPhone = () => useUIStore.getState().isMobile
/** The web view of an editor has no goals, worktrees and chats without a project. */
export const notInEditor = () => !isVSCodeWebView()
export const onlyWithoutMouse = () => detectDevice().hasTouchOnlyPointer

export function itemsOf(sections: readonly PreferenceSection[], prepare?: () => void): SettingsItem[] {
  return sections.flatMap(({ rows }) =>
    rows.map(({ id, label, description, keywords, isOffered }) => {
      return { id, titleKey: label, descriptionKey: description, keywords, isOffered, prepare }
    }),
  )
}
