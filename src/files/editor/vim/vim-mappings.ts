/**
 * Turns lines of Vim mapping commands into records, and spells key names in one fixed way. A line
 * is split into command, modifiers, left side and right side; the command decides the contexts and
 * whether the mapping is recursive, and yields one record for each context. Lines that can't be
 * read are reported by number and don't stop the rest. The records keep the keys as written:
 * spelling them is a separate step for the caller.
 */
type VimContext = 'normal' | 'visual' | 'operatorPending' | 'insert'
export type VimMapping = { context: VimContext; lhs: string; rhs: string; recursive: boolean }

const everywhere: VimContext[] = ['normal', 'visual', 'operatorPending']

/**
 * Six prefixes with two endings give twelve commands: "nnoremap" is normal and not recursive,
 * while plain "map" gives three records.
 */
const commands = new Map<string, { contexts: VimContext[]; recursive: boolean }>(
  (
    [
      ['', everywhere],
      ['n', ['normal']],
      ['i', ['insert']],
      ['v', ['visual']],
      ['x', ['visual']],
      ['o', ['operatorPending']],
    ] as const
  ).flatMap(([letter, contexts]) => [
    [`${letter}map`, { contexts: [...contexts], recursive: true }],
    [`${letter}noremap`, { contexts: [...contexts], recursive: false }],
  ]),
)
/** Known, but without a meaning here. */
const modifiers = ['<silent>', '<nowait>', '<buffer>', '<unique>']

/** Reads one mapping command a line. `invalidLines` are counted from 1. */
export function parseVimMappings(text: string): { mappings: VimMapping[]; invalidLines: number[] } {
  const mappings: VimMapping[] = []
  const invalidLines: number[] = []
  for (const [index, untrimmed] of text.split(/\r?\n/).entries()) {
    const line = untrimmed.trim()
    if (!line || line.startsWith('"')) continue
    const parsed = parseLine(line)
    if (parsed) mappings.push(...parsed)
    else invalidLines.push(index + 1)
  }
  return { mappings, invalidLines }
}

function parseLine(line: string): VimMapping[] | null {
  // The keys may look like a modifier: these are taken only as long as two words follow.
  const [, name = '', given = '', lhs = '', rhs = ''] = /^([a-z]+)((?:\s+<[a-z]+>)*)\s+(\S+)\s+(.+)$/i.exec(line) ?? []
  const command = commands.get(name)
  // The captured modifiers begin with a space or are empty, so the split leaves an empty first
  // entry, which has to pass.
  const areKnown = given
    .toLowerCase()
    .split(/\s+/)
    .every((modifier) => !modifier || modifiers.includes(modifier))
  if (!command || !areKnown || lhs.startsWith(':')) return null
  return command.contexts.map((context) => ({ context, lhs, rhs: rhs.trim(), recursive: command.recursive }))
}

const keyNames = new Map(
  ['Esc', 'CR', 'Space', 'BS', 'Del', 'Tab', 'Ins', 'Up', 'Down', 'Left', 'Right', 'Home', 'End', 'PageUp', 'PageDown']
    .map((name) => [name.toLowerCase(), name] as const)
    .concat([
      ['enter', 'CR'],
      ['return', 'CR'],
    ]),
)
const signs: Record<string, string> = { leader: '\\', localleader: '\\', bslash: '\\', bar: '|', lt: '<' }

/** Names of keys as the editor writes them: Vim takes them in capitals or not. */
export function spellKeys(keys: string): string {
  return keys.replace(/<((?:[csam]-)*)([^\s<>]+)>/gi, (written: string, held: string, key: string) => {
    const name = key.toLowerCase()
    if (!held && signs[name]) return signs[name]
    // With a modifier, single characters count too. Their case is kept only beside Shift: "<c-A>"
    // becomes "<C-a>", but "<s-A>" becomes "<S-A>". Unknown names stay as written.
    const known = keyNames.get(name) ?? (held && key.length === 1 ? (/s-/i.test(held) ? key : name) : null)
    return known ? `<${held.toUpperCase()}${known}>` : written
  })
}
