/*
 * Turns the untyped data that a page posts into one of five kinds of message, or null, and plays
 * key chords against the application's shortcuts. A schema checks the shape first, then a switch
 * rebuilds the result in the form that callers handle. Key messages divide there: chords with Meta
 * or Ctrl can go on to the shortcut dispatcher, while a bare Escape becomes a kind of its own.
 */
import { z } from 'zod'
import { shortcutActionRegistry } from '../../../shell/shortcuts/action-registry'
import { getShortcutBinding } from '../../../shell/shortcuts/actions'
import { ShortcutDispatcher } from '../../../shell/shortcuts/dispatcher'
import { useUIStore } from '../../../shell/ui-store'

// A page can say whatever it likes. This is all that is understood of it.

export type HtmlRenderSubmission = { summary: string; data: unknown }

type KeyChord = Pick<KeyboardEvent, 'key' | 'code' | 'metaKey' | 'ctrlKey' | 'shiftKey' | 'altKey' | 'repeat'>

export type HtmlRenderMessage =
  | { kind: 'submit'; id: string | number; submission: HtmlRenderSubmission }
  | { kind: 'size'; height: number }
  | { kind: 'open-link'; url: string }
  | { kind: 'key'; chord: KeyChord }
  | { kind: 'escape' }

const flag = z.boolean()
/**
 * A negative or NaN height fails here, and so does a link that is neither http nor https.
 */
const pageMessage = z.discriminatedUnion('type', [
  z.object({
    type: z.literal('mv-submit'),
    id: z.union([z.string(), z.number()]),
    params: z.object({
      content: z.array(z.object({ text: z.string() })),
      _meta: z.object({ 'morvalen/data': z.unknown().optional() }).optional(),
    }),
  }),
  z.object({ type: z.literal('mv-size'), height: z.number().nonnegative() }),
  z.object({ type: z.literal('mv-open-link'), url: z.url({ protocol: /^https?$/ }) }),
  z.object({
    type: z.literal('mv-key'),
    key: z.string(),
    code: z.string(),
    metaKey: flag,
    ctrlKey: flag,
    shiftKey: flag,
    altKey: flag,
    repeat: flag,
  }),
])

export function parseHtmlRenderMessage(data: unknown): HtmlRenderMessage | null {
  // Failed parsing does not throw. It leaves `data` undefined, which the first case turns into
  // null.
  const message = pageMessage.safeParse(data).data
  switch (message?.type) {
    case undefined:
      return null
    case 'mv-size':
      return { kind: 'size', height: message.height }
    case 'mv-open-link':
      return { kind: 'open-link', url: message.url }
    case 'mv-submit': {
      const { content, _meta } = message.params
      // Trimmed after joining, so " a" and "b " give "a\nb" and spaces at inner line ends stay.
      const summary = content
        .map(({ text }) => text)
        .join('\n')
        .trim()
      return { kind: 'submit', id: message.id, submission: { summary, data: _meta?.['morvalen/data'] ?? null } }
    }
    case 'mv-key': {
      const { type: _type, ...chord } = message
      // Tested before Escape, so Ctrl+Escape counts as a chord. Alt+K has neither modifier and
      // ends as null.
      if (chord.metaKey || chord.ctrlKey) return { kind: 'key', chord }
      return chord.key === 'Escape' && !chord.altKey && !chord.shiftKey ? { kind: 'escape' } : null
    }
  }
}

/** The agent must not be able to give itself its permissions. */
const withheldAction = 'toggle_permission_auto_accept'

const shortcuts = new ShortcutDispatcher({
  registry: shortcutActionRegistry,
  // Overrides are read from the store at each call, not captured when the module loads.
  getBinding: (id) => (id === withheldAction ? '' : getShortcutBinding(id, useUIStore.getState().shortcutOverrides)),
})

/** To the table of shortcuts and to nobody else: as an event of the window it could also answer a request that is waiting. */
export function pressShortcut(chord: KeyChord): void {
  shortcuts.dispatch(new KeyboardEvent('keydown', chord))
}
