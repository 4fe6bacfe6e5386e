type TypedKey = Pick<KeyboardEvent, 'key' | 'code' | 'altKey'>

const keysByCode: Record<string, string> = {
  Comma: ',',
  Period: '.',
  Slash: '/',
  Backquote: '`',
  BracketLeft: '[',
  BracketRight: ']',
  Semicolon: ';',
  Quote: "'",
  Minus: '-',
  Equal: '=',
}

function keyAtPlace(code: string): string | undefined {
  return (/^Key([A-Z])$/.exec(code) ?? /^Digit(\d)$/.exec(code))?.[1]?.toLowerCase() ?? keysByCode[code]
}

/**
 * The key of an event, as shortcuts name keys. Usually that is what was typed. Alt turns keys into other characters, some
 * keyboards have no Latin letters at all, and input methods hide what they process: there the key's place tells.
 */
export function eventKeyForShortcut({ key, code, altKey }: TypedKey): string {
  const isBeyondLatin = key.length === 1 && key.charCodeAt(0) > 127
  return (altKey || isBeyondLatin || key === 'Process' ? keyAtPlace(code) : undefined) ?? key
}

/** The digit a key stands for, whatever Shift or the keyboard makes of it. */
export function shortcutDigitOfEvent({ key, code }: Pick<KeyboardEvent, 'key' | 'code'>): string | null {
  return /^Digit(\d)$/.exec(code)?.[1] ?? (/^\d$/.test(key) ? key : null)
}

const modifierKeys = new Set(['alt', 'altgraph', 'control', 'meta', 'os', 'shift'])

export function isModifierKey({ key }: Pick<KeyboardEvent, 'key'>): boolean {
  return modifierKeys.has(key.toLowerCase())
}
