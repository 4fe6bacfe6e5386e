/** The form of an answer as a prompt describes it, such as `{"subject": string, "highlights": string[]}`. */
export type Shape =
  | { kind: 'object'; fields: Record<string, Shape> }
  | { kind: 'list'; item: Shape }
  | { kind: 'text' | 'number' | 'boolean' }
  | { kind: 'choice'; options: string[] }

/** Finds the first object that a prompt asks for as JSON. Null: it wants plain text. */
export function findWantedShape(prompt: string): Shape | null {
  for (const mention of prompt.matchAll(/\bJSON\b/gi)) {
    const start = prompt.indexOf('{', mention.index)
    if (start < 0 || start - mention.index > 400) continue
    const shape = new ShapeReader(prompt, start).read()
    if (shape?.kind === 'object' && Object.keys(shape.fields).length > 0) return shape
  }
  return null
}

/** Reads JSON and type notation alike, as people write them in prompts. */
class ShapeReader {
  constructor(
    private readonly text: string,
    private at: number,
  ) {}

  read(depth = 0): Shape | null {
    if (depth > 6) return null
    const shape = this.#readOne(depth)
    if (shape && this.#take(/\s*\[\]/y)) return { kind: 'list', item: shape }
    // Of alternatives the first one will do.
    while (shape && this.#take(/\s*\|\s*/y)) this.#readOne(depth)
    return shape
  }

  #readOne(depth: number): Shape | null {
    this.#take(/\s+/y)
    if (this.#take(/\{/y)) return this.#readFields(depth)
    if (this.#take(/\[/y)) {
      const item = this.read(depth + 1)
      this.#take(/[^\]]*\]/y)
      return item && { kind: 'list', item }
    }
    const quoted = this.#take(/"((?:[^"\\]|\\.)*)"/y)
    if (quoted) {
      const [others = ''] = /^(?:\s*\|\s*"[^"\n]*")+/.exec(this.text.slice(this.at)) ?? []
      const options = [quoted[1] ?? '', ...Array.from(others.matchAll(/"([^"]*)"/g), ([, option = '']) => option)]
      return others ? { kind: 'choice', options } : { kind: 'text' }
    }
    const word = this.#take(/<[^>]*>|[\w.-]+/y)?.[0]
    if (!word) return null
    if (/^(boolean|bool|true|false)$/i.test(word)) return { kind: 'boolean' }
    return /^(number|integer|-?\d.*)$/i.test(word) ? { kind: 'number' } : { kind: 'text' }
  }

  #readFields(depth: number): Shape | null {
    const fields: Record<string, Shape> = {}
    while (!this.#take(/\s*\}/y)) {
      const key = this.#take(/\s*["'`]?([A-Za-z_]\w*)["'`]?\??\s*:/y)?.[1]
      const value = key === undefined ? null : this.read(depth + 1)
      if (key === undefined || !value) return null
      fields[key] = value
      // A remark behind the value, up to the next field.
      this.#take(/[^,;\n}]*[,;]?(?:[ \t]*\/\/[^\n]*)?/y)
    }
    return { kind: 'object', fields }
  }

  #take(pattern: RegExp): RegExpExecArray | null {
    pattern.lastIndex = this.at
    const match = pattern.exec(this.text)
    if (match) this.at = pattern.lastIndex
    return match
  }
}
