import { readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { type ThemeDefinition, themeDefinition } from '../../src/contract/themes'
import { oneAtATime } from '../../src/lib/in-turn'
import { HttpFailure } from '../http/failure'
import { writeFileSafely } from '../storage/json-file'

const ending = '.json'

/** The themes people have added, one file each. A theme's id is the name of its file, so no two can have the same. */
export class ThemeFolder {
  /** Changes run one after another: each must see the names that the one before has taken. */
  readonly #inTurn = oneAtATime()

  constructor(private readonly folder: string) {}

  async list(): Promise<ThemeDefinition[]> {
    const ids = await this.#ids()
    const themes = await Promise.all(ids.map((id) => this.#read(id)))
    return themes.filter((theme) => theme !== null)
  }

  /** Keeps the theme under an id of its own and answers it with that id. */
  add(theme: ThemeDefinition): Promise<ThemeDefinition> {
    return this.#inTurn(async () => {
      const themes = await this.list()
      if (themes.some((other) => isSameTheme(other, theme))) {
        throw new HttpFailure(409, `There is a ${theme.metadata.variant} theme "${theme.metadata.name}" by this author already.`)
      }
      const id = findFreeId(theme, new Set(await this.#ids()))
      const saved = { ...theme, metadata: { ...theme.metadata, id } }
      await writeFileSafely(this.#path(id), JSON.stringify(saved, null, 2) + '\n')
      return saved
    })
  }

  /** Answers false when there is no such theme. */
  remove(id: string): Promise<boolean> {
    return this.#inTurn(async () => {
      if (!(await this.#ids()).includes(id)) return false
      await rm(this.#path(id))
      return true
    })
  }

  #path(id: string): string {
    return join(this.folder, id + ending)
  }

  async #ids(): Promise<string[]> {
    const names = await readdir(this.folder).catch((error: NodeJS.ErrnoException) => {
      if (error.code === 'ENOENT') return []
      throw error
    })
    return names
      .filter((name) => name.endsWith(ending))
      .map((name) => name.slice(0, -ending.length))
      .sort()
  }

  /** A file that is no theme does not count; somebody may be writing it just now. */
  async #read(id: string): Promise<ThemeDefinition | null> {
    try {
      const theme = themeDefinition.parse(JSON.parse(await readFile(this.#path(id), 'utf8')))
      return { ...theme, metadata: { ...theme.metadata, id } }
    } catch {
      return null
    }
  }
}

function isSameTheme({ metadata: one }: ThemeDefinition, { metadata: other }: ThemeDefinition): boolean {
  return one.name === other.name && (one.author ?? '') === (other.author ?? '') && one.variant === other.variant
}

/** Made from name and author. The first word keeps it apart from the ids of built-in themes. */
function findFreeId({ metadata: { name, author = '' } }: ThemeDefinition, taken: ReadonlySet<string>): string {
  const words =
    `custom ${name} ${author}`
      .normalize('NFKD')
      .replace(/\p{M}/gu, '')
      .toLowerCase()
      .match(/[a-z\d]+/g) ?? []
  const id = words.join('-').slice(0, 80)
  for (let number = 2, candidate = id; ; number += 1) {
    if (!taken.has(candidate)) return candidate
    candidate = `${id}-${number}`
  }
}
