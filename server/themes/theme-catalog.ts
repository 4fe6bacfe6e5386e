/*
 * Finds editor themes and fetches their files from two sources: extensions enclosed with the
 * server, and a registry asked over HTTP when one is set. A search joins both and makes do with
 * the enclosed matches when the registry fails. Files are looked for among the enclosed extensions
 * first; otherwise the archive is downloaded and handed to readThemeFiles.
 */
import { z } from 'zod'
import { longestCatalogQuery, type ThemeCatalogAnswer, type ThemeExtension, type ThemeFile } from '../../src/contract/themes'
import { HttpFailure } from '../http/failure'
import { readAtMost } from '../http/read-at-most'
import type { Log } from '../log'
import { enclosedExtensions } from './enclosed-extensions'
import { readThemeFiles } from './theme-archive'

const mostResults = 30
const largestArchive = 32 * 1024 * 1024

/**
 * Names that pass are put into paths of the registry, so a slash is excluded, and so is a name
 * made of dots alone: ".." fails, "a..b" passes.
 */
const plainName = /^(?!\.+$)[\w.-]{1,100}$/

/**
 * A single extension with an unfitting name makes the whole answer fail, whereas an icon that is
 * no http or https address is merely dropped.
 */
const searchAnswer = z.object({
  extensions: z.array(
    z.object({
      namespace: z.string().regex(plainName),
      name: z.string().regex(plainName),
      displayName: z.string().optional(),
      files: z
        .object({
          icon: z
            .url({ protocol: /^https?$/ })
            .optional()
            .catch(undefined),
        })
        .optional(),
    }),
  ),
})

const extensionAnswer = z.object({ version: z.string().regex(plainName) })

/** Themes made for the editor: a few that come with the server, and those of a public registry when one is set. */
export class ThemeCatalog {
  constructor(
    private readonly log: Log,
    private readonly registry: string | null,
  ) {}

  async search(query: string): Promise<ThemeCatalogAnswer> {
    const hasRegistry = this.registry !== null
    const wanted = query.trim().slice(0, longestCatalogQuery)
    const enclosed = enclosedExtensions
      .map(({ extension }) => extension)
      .filter(({ label }) => label.toLowerCase().includes(wanted.toLowerCase()))
    try {
      // An empty query matches every enclosed extension and leaves the registry unasked, so
      // isOffline is false then.
      const found = wanted && this.registry ? await this.#searchRegistry(wanted) : []
      return { extensions: [...enclosed, ...found], isOffline: false, hasRegistry }
    } catch (error) {
      this.log.warn('themes', 'The registry of editor themes does not answer', error)
      if (enclosed.length > 0) return { extensions: enclosed, isOffline: true, hasRegistry }
      throw new HttpFailure(502, 'The catalogue of editor themes cannot be reached.')
    }
  }

  /** The theme files of an extension. Of what the caller sends only the two names count. */
  async files({ namespace, name }: ThemeExtension): Promise<ThemeFile[]> {
    // Checked before the names get into an address or the log.
    if (!plainName.test(namespace) || !plainName.test(name)) throw new HttpFailure(400, 'This is not the name of an extension.')
    const enclosed = enclosedExtensions.find(({ extension }) => extension.namespace === namespace && extension.name === name)
    if (enclosed) return enclosed.files()
    try {
      return await readThemeFiles(await this.#download(namespace, name))
    } catch (error) {
      this.log.warn('themes', `The themes of ${namespace}.${name} cannot be read`, error)
      throw new HttpFailure(502, 'This extension cannot be read.')
    }
  }

  async #searchRegistry(query: string): Promise<ThemeExtension[]> {
    const parameters = new URLSearchParams({ query, category: 'Themes', size: String(mostResults) })
    const { extensions } = searchAnswer.parse(await this.#readJson(`/api/-/search?${parameters}`))
    // An empty display name gives way to the name, and without an icon the key is left out
    // altogether.
    return extensions.map(({ namespace, name, displayName, files }) => ({
      namespace,
      name,
      label: displayName || name,
      ...(files?.icon && { icon: files.icon }),
    }))
  }

  async #download(namespace: string, name: string): Promise<Uint8Array> {
    const extension = `/api/${namespace}/${name}`
    // The version has to be asked for first, because the archive's path contains it:
    // "/api/somebody/brass/1.2.0/file/somebody.brass-1.2.0.vsix".
    const { version } = extensionAnswer.parse(await this.#readJson(extension))
    const response = await this.#fetch(`${extension}/${version}/file/${namespace}.${name}-${version}.vsix`)
    return readAtMost(response, largestArchive)
  }

  async #readJson(path: string): Promise<unknown> {
    const body = await readAtMost(await this.#fetch(path), largestArchive)
    return JSON.parse(new TextDecoder().decode(body))
  }

  async #fetch(path: string): Promise<Response> {
    if (!this.registry) throw new Error('No registry is set')
    // The signal also covers the reading of the body, so the 20 seconds are for the whole answer.
    // Each request has its own, and a download makes two.
    const response = await fetch(this.registry + path, { signal: AbortSignal.timeout(20_000) })
    if (!response.ok) throw new Error(`The registry answered ${response.status}`)
    return response
  }
}
