import { parse } from 'es-module-lexer/js'
import { encodeText, isInPackage, type PackageReader, textOf } from './package-reader'

/** As the lexer marks "import.meta". */
const metaKind = -2

type Imports = Readonly<Record<string, string>>

/**
 * Modules that are parts of a document have no place from which "./other.js" could be found. So each import names the full address, and an
 * import map of the document says what is there.
 */
export class EmbeddedModules {
  readonly #embedded = new Map<string, Promise<string | null>>()
  readonly #imports: Imports

  /** `written`: the import map that the page has itself. */
  constructor(
    private readonly reader: PackageReader,
    written: string | null,
    base: string,
  ) {
    this.#imports = readImports(written, base)
  }

  /** The source with full addresses in its imports. */
  resolve(source: string, address: string): string {
    let [result, end] = ['', 0]
    const [imports] = parseModule(source)
    for (const { n: specifier, s: start, e: after, d: kind } of imports) {
      const target = specifier === undefined ? null : this.#find(specifier, address)
      if (!target) continue
      if (isInPackage(target)) this.#add(target)
      result += source.slice(end, start) + (kind >= 0 ? JSON.stringify(target) : target.replaceAll("'", '%27'))
      end = after
    }
    const place = imports.some(({ d: kind }) => kind === metaKind) ? `import.meta.url=${JSON.stringify(address)};` : ''
    return place + result + source.slice(end)
  }

  /** Of all modules that were found, and those that they import. */
  async buildImportMap(): Promise<string> {
    const imports: Record<string, string> = {}
    // Reading one adds those that it imports.
    for (const [address, embedding] of this.#embedded) {
      const embedded = await embedding
      if (embedded) imports[address] = embedded
    }
    return JSON.stringify({ imports }).replaceAll('<', '\\u003c')
  }

  #add(address: string): void {
    if (!this.#embedded.has(address)) this.#embedded.set(address, this.embed(address))
  }

  /** A script as a part of the document; null: there is none. */
  async embed(address: string): Promise<string | null> {
    if (!isInPackage(address)) return null
    const file = await this.reader.read(address)
    if (!file) return null
    return this.reader.embed(/javascript/.test(file.type) ? encodeText(file.type, this.resolve(textOf(file), address)) : file)
  }

  #find(specifier: string, base: string): string | null {
    const address = isRelative(specifier) ? new URL(specifier, base).href : specifier
    const name = Object.keys(this.#imports)
      .filter((key) => key === address || (key.endsWith('/') && address.startsWith(key)))
      .sort((one, other) => other.length - one.length)[0]
    if (name !== undefined) return new URL(address.slice(name.length), this.#imports[name]).href
    return URL.canParse(address) ? new URL(address).href : null
  }
}

/** What is no module any browser would take stays as it is, and fails there. */
function parseModule(source: string): ReturnType<typeof parse> | [[]] {
  try {
    return parse(source)
  } catch {
    return [[]]
  }
}

function isRelative(specifier: string): boolean {
  return /^\.{0,2}\//.test(specifier)
}

function readImports(written: string | null, base: string): Imports {
  try {
    const { imports } = JSON.parse(written ?? '{}') as { imports?: Record<string, string> }
    const full = (text: string) => (isRelative(text) ? new URL(text, base).href : text)
    return Object.fromEntries(Object.entries(imports ?? {}).map(([name, target]) => [full(name), full(target)]))
  } catch {
    return {}
  }
}
