// Shortcuts are kept as text: "mod+shift+e" is one chord, "mod+k t" one after the other. A chord has modifiers and at most
// one key. This text is what the settings store, so it means the same on every device: "mod" is Command on Apple systems
// and Control elsewhere.

const modifierOrder = ['mod', 'ctrl', 'shift', 'alt', 'super'] as const

export type ShortcutModifier = (typeof modifierOrder)[number]

export type ShortcutChord = {
  modifiers: ReadonlySet<ShortcutModifier>
  /** Empty for a chord of modifiers only, which waits for a key that the binding does not name. */
  key: string
}

const mostChords = 2

/** Stands in the place of a binding for an action that has none. */
export const unassignedShortcutBinding = 'unassigned'

/** Keys that can't stand in a binding as they are typed. */
const keyNames: Record<string, string> = { ',': 'comma', ' ': 'space', '+': 'plus' }

/** The form in which keys are compared: equal for the same key, however it is written. */
export function normalizeShortcutKey(key: string): string {
  return keyNames[key] ?? key.toLowerCase()
}

export function isUnassignedShortcut(binding: string): boolean {
  const text = binding.trim().toLowerCase()
  return text === '' || text === unassignedShortcutBinding
}

/** Every key that is typed is compared with all bindings. */
const parsedBindings = new Map<string, ShortcutChord[] | null>()

/** The chords of a binding, or null for a text that is none. Callers share the answer. */
export function parseShortcutBinding(binding: string): ShortcutChord[] | null {
  if (!parsedBindings.has(binding)) parsedBindings.set(binding, parseChords(binding))
  return parsedBindings.get(binding) ?? null
}

function parseChords(binding: string): ShortcutChord[] | null {
  if (isUnassignedShortcut(binding)) return null
  const chords = binding.trim().split(/\s+/).map(parseChord)
  return chords.length <= mostChords && chords.every((chord) => chord !== null) ? chords : null
}

function parseChord(text: string): ShortcutChord | null {
  const tokens = text.toLowerCase().split('+')
  const keys = tokens.filter((token) => !isModifier(token))
  if (keys.length > 1 || keys.includes('')) return null
  return { modifiers: new Set(tokens.filter(isModifier)), key: normalizeShortcutKey(keys[0] ?? '') }
}

function isModifier(token: string): token is ShortcutModifier {
  return (modifierOrder as readonly string[]).includes(token)
}

/** The one way to write a binding: two bindings are the same when these texts are. */
export function normalizeShortcutBinding(binding: string): string {
  return parseShortcutBinding(binding)?.map(chordText).join(' ') ?? binding.trim().toLowerCase()
}

export function chordText({ modifiers, key }: ShortcutChord): string {
  return [...modifierOrder.filter((modifier) => modifiers.has(modifier)), key].filter(Boolean).join('+')
}
