import { usableZone } from '../lib/time-zone'
import type { ServerTextKey } from './server-texts'

// Without the texts themselves, which a window has in its own language.

type Moment = { time: number; timezone?: string }

/** A plain one is the user's, the agent's or OpenCode's own. The parts of a list stand right behind each other. */
export type ServerText = string | Moment | ServerText[] | { key: ServerTextKey; values?: Record<string, ServerText> }

export type Language = { locale: string; translate(key: ServerTextKey, values: Record<string, string>): string }

export function writeServerText(text: ServerText, language: Language): string {
  if (typeof text === 'string') return text
  if (Array.isArray(text)) return text.map((part) => writeServerText(part, language)).join('')
  if ('time' in text) {
    const { timeZone, note } = usableZone(text.timezone)
    return new Date(text.time).toLocaleString(language.locale, { timeZone, dateStyle: 'medium', timeStyle: 'short' }) + note
  }
  const values = Object.entries(text.values ?? {}).map(([name, value]) => [name, writeServerText(value, language)])
  return language.translate(text.key, Object.fromEntries(values))
}

/** Between Arabic or Hebrew words, marks keep the order of what is filled in. */
export function fillIn(text: string, values: Record<string, string>): string {
  const isRightToLeft = /[\u0590-\u08ff]/.test(text)
  return text.replace(/\{(\w+)\}/g, (placeholder, name: string) => {
    if (!Object.hasOwn(values, name)) return placeholder
    return isRightToLeft ? `\u2068${values[name]}\u2069` : values[name]!
  })
}
