/*
 * Lists, adds, changes and removes plugins in two forms: entries in the `plugins` list of
 * configuration documents, and files in the `plugins` folders beside them. Each request first
 * resolves its target, the places that count for it. Changes then run inside `write`, where an
 * entry or file is looked up by id in a fresh listing before anything is touched. Entry ids are
 * stored on disk under document and spec, while file ids are derived from the path. A further
 * route describes specs with the help of the package registry.
 */
import { createHash, randomUUID } from 'node:crypto'
import { readdir, rm, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, isAbsolute, join, relative, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Context } from 'hono'
import {
  type ConfigScope,
  newPluginEntry,
  newPluginFile,
  pluginEntryPatch,
  pluginFile,
  type PluginFileAnswer,
  pluginFileName,
  type PluginListAnswer,
} from '../../../src/contract/config'
import { isRecord } from '../../../src/lib/is-record'
import { withLineEndsOf } from '../../../src/lib/keep-line-ends'
import { fileCall } from '../../files/file-failures'
import { writePath } from '../../files/paths'
import { answerJson } from '../../http/answer-json'
import { readBody } from '../../http/body'
import { HttpFailure } from '../../http/failure'
import type { Room } from '../../services'
import { JsonFile, openWhenAsked } from '../../storage/json-file'
import { readRegularFile } from '../../storage/regular-file'
import type { Values } from '../editing/differences'
import { type ConfigDocument, documentFor, editDocument, readDocuments } from '../editing/documents'
import { editText, readText } from '../editing/text-file'
import { checkName, itemPath } from '../names'
import { type ConfigPlace, type ConfigTarget, placeFor, readTarget } from '../places'
import { answerChange, type Written } from '../take-effect'
import { PluginRegistry } from './plugin-registry'

/**
 * `document` and `written` serve the editing routes; the listing route strips both before it
 * answers.
 */
type Entry = PluginListAnswer['entries'][number] & { document: string; /** As it stands there. */ written: unknown }
type File = PluginListAnswer['files'][number]

export const pluginsRoom: Room = ({ http }, services) => {
  const { environment, workspace } = services
  const path = '/api/config/plugins'
  const registry = new PluginRegistry()
  const ids = new EntryIds(join(environment.dataDirectory, 'plugin-ids.json'))

  // Entries come first because their source paths decide which files are left out. Entries for
  // packages add undefined to that set, which matches no file.
  const list = async ({ places }: ConfigTarget) => {
    const entries = await listEntries(await readDocuments(places), ids)
    return { entries, files: await listPluginFiles(places, new Set(entries.map(({ sourcePath }) => sourcePath))) }
  }
  const findEntry = async (target: ConfigTarget, context: Context): Promise<Entry> => {
    const entry = (await list(target)).entries.find(({ id }) => id === context.req.param('id'))
    if (!entry) throw unknownEntry()
    return entry
  }
  const refuseSecond = async (target: ConfigTarget, { spec, scope }: Pick<Entry, 'spec' | 'scope'>) => {
    const isTaken = (await list(target)).entries.some((entry) => entry.spec === spec && entry.scope === scope)
    if (isTaken) throw new HttpFailure(409, `The plugin "${spec}" is in the configuration already.`, { code: 'file-already-exists' })
  }
  // Folders with a package are listed too, but cannot be read, changed or deleted here: for them
  // the answer is 404, as for an unknown id.
  const findFile = async (target: ConfigTarget, context: Context): Promise<File> => {
    const file = (await list(target)).files.find(({ id, kind }) => id === context.req.param('id') && kind === 'file')
    if (!file) throw new HttpFailure(404, 'This plugin file does not exist any more.', { code: 'gone' })
    await itemPath({ scope: file.scope, folder: dirname(file.absolutePath) }, file.fileName)
    return file
  }

  http.get(
    path,
    fileCall(async (context) => {
      const { entries, files } = await list(await readTarget(context.req.raw, workspace))
      const listed = entries.map(({ document: _document, written: _written, ...entry }) => entry)
      return answerJson({ entries: listed, files } satisfies PluginListAnswer)
    }),
  )

  http.get(
    `${path}/registry`,
    fileCall(async (context) => {
      const target = await readTarget(context.req.raw, workspace)
      const { entries } = await list(target)
      const results = await Promise.all(
        readSpecs(context.req.url).map((spec) => {
          const entry = entries.find((candidate) => candidate.spec === spec)
          // A listed entry has its path resolved from its own document already. A spec that is not
          // listed yet is resolved from the root of the first place: with /work/app, "./x.ts"
          // means /work/app/x.ts.
          const path = entry ? (entry.sourcePath ?? null) : findSourcePath(spec, target.places[0]!.root)
          return registry.describe(spec, path, context.req.query('refresh') === 'true')
        }),
      )
      return answerJson({ results })
    }),
  )

  http.post(
    `${path}/entry`,
    fileCall(async (context) => {
      const target = await readTarget(context.req.raw, workspace)
      const { spec, options, scope = 'user' } = await readBody(context.req.raw, newPluginEntry)
      return write(target, async () => {
        await refuseSecond(target, { spec, scope })
        const document = await documentForEntries(target, scope)
        await editEntries(document, (entries) => [...entries, writeEntry(spec, options ?? undefined)])
        return { scope, path: document }
      })
    }),
  )

  http.patch(
    `${path}/entry/:id`,
    fileCall(async (context) => {
      const target = await readTarget(context.req.raw, workspace)
      // The body is read before the change begins, so a malformed one is refused with nothing
      // touched.
      const patch = await readBody(context.req.raw, pluginEntryPatch)
      return write(target, async () => {
        const entry = await findEntry(target, context)
        const { scope = entry.scope } = patch
        const document = scope === entry.scope ? entry.document : await documentForEntries(target, scope)
        // An unchanged spec may still need new wording, since a relative path has to fit the
        // document it moves to. A new spec is taken as sent.
        const spec = patch.spec === undefined || patch.spec === entry.spec ? moveSpec(entry, document) : patch.spec
        // An entry that keeps its spec and scope would otherwise clash with itself.
        if (spec !== entry.spec || scope !== entry.scope) await refuseSecond(target, { spec, scope })
        const changed = (present: unknown) => {
          // Left out, `options` stay as they are; null clears them.
          return writeEntry(spec, patch.options === undefined ? readEntry(present).options : (patch.options ?? undefined), present)
        }
        if (scope === entry.scope) {
          await replaceEntry(entry, (present) => [changed(present)])
        } else {
          // Added to the new document before it leaves the old one: if the second step fails, the
          // entry stands twice rather than nowhere.
          await editEntries(document, (entries) => [...entries, changed(entry.written)])
          await replaceEntry(entry, () => [])
        }
        // Comes after the edits, when the document holds the new spec. If a listing in between has
        // given the new key an id of its own, the old id replaces it.
        await ids.rename(entry.id, document, spec)
        return { scope, path: document }
      })
    }),
  )

  http.delete(
    `${path}/entry/:id`,
    fileCall(async (context) => {
      const target = await readTarget(context.req.raw, workspace)
      return write(target, async () => {
        const entry = await findEntry(target, context)
        await replaceEntry(entry, () => [])
        return { scope: entry.scope, path: entry.document }
      })
    }),
  )

  // ---- files. OpenCode runs them.

  http.post(
    `${path}/file`,
    fileCall(async (context) => {
      const target = await readTarget(context.req.raw, workspace)
      const { fileName, content, scope } = await readBody(context.req.raw, newPluginFile)
      if (!pluginFileName.test(checkName(fileName))) throw new HttpFailure(400, 'The name of a plugin file ends like "my-plugin.ts".')
      return write(target, async () => {
        const folder = join(placeFor(target, scope).folder, 'plugins')
        await editText(await itemPath({ scope, folder }, fileName), (present) => {
          // The check sits inside the edit, where the present text is known; null means that there
          // is no such file yet.
          if (present !== null)
            throw new HttpFailure(409, `There is a plugin file "${fileName}" already.`, { code: 'name-taken', name: fileName })
          return content
        })
        return { scope, path: folder }
      })
    }),
  )

  http.get(
    `${path}/file/:id`,
    fileCall(async (context) => {
      const { id, fileName, absolutePath } = await findFile(await readTarget(context.req.raw, workspace), context)
      return answerJson({ id, fileName, content: (await readText(absolutePath)) ?? '' } satisfies PluginFileAnswer)
    }),
  )

  http.put(
    `${path}/file/:id`,
    fileCall(async (context) => {
      const target = await readTarget(context.req.raw, workspace)
      const { content } = await readBody(context.req.raw, pluginFile)
      return write(target, async () => {
        const { scope, absolutePath } = await findFile(target, context)
        await editText(absolutePath, (present) => withLineEndsOf(present, content))
        return { scope, path: absolutePath }
      })
    }),
  )

  http.delete(
    `${path}/file/:id`,
    fileCall(async (context) => {
      const target = await readTarget(context.req.raw, workspace)
      return write(target, async () => {
        const { scope, absolutePath } = await findFile(target, context)
        await rm(absolutePath)
        return { scope, path: dirname(absolutePath) }
      })
    }),
  )

  function write(target: ConfigTarget, change: () => Promise<Written>): Promise<Response> {
    return answerChange(services, target, { event: 'plugin.updated' }, change)
  }
}

// ---- entries of the documents

type Ids = Record<string, string>

/** Entries have no names, and their texts change. So each gets an id when it is first seen, and keeps it. */
class EntryIds {
  /**
   * Opened at the first use rather than when the room is set up.
   */
  readonly #open: () => Promise<JsonFile<Ids>>

  constructor(path: string) {
    this.#open = openWhenAsked(() => JsonFile.open<Ids>(path, {}, (raw) => (isRecord(raw) ? (raw as Ids) : {})))
  }

  /**
   * Returns the ids in the order of the entries, which `listEntries` relies on. Two entries with
   * the same spec in one document share a key and thus an id; lookups and edits then take the
   * first. Ids are not dropped on deletion, so an entry added again to the same document gets its
   * old one.
   */
  async of(entries: readonly { document: string; spec: string }[]): Promise<string[]> {
    const file = await this.#open()
    const keys = entries.map(({ document, spec }) => entryKey(document, spec))
    const unknown = keys.filter((key) => !(key in file.value))
    // Listing runs on every read and change, so the file is written only when a new key turns up.
    if (unknown.length > 0) {
      file.value = { ...file.value, ...Object.fromEntries(unknown.map((key) => [key, randomUUID()])) }
      await file.save()
    }
    return keys.map((key) => file.value[key]!)
  }

  async rename(id: string, document: string, spec: string): Promise<void> {
    const file = await this.#open()
    // The old key goes along with the rename; otherwise two keys would hold one id.
    const others = Object.entries(file.value).filter(([, held]) => held !== id)
    file.value = { ...Object.fromEntries(others), [entryKey(document, spec)]: id }
    await file.save()
  }
}

/**
 * Encoding both as a JSON array keeps them apart whatever characters they contain, which plain
 * joining would not.
 */
function entryKey(document: string, spec: string): string {
  return JSON.stringify([document, spec])
}

/**
 * An entry without a text as its spec gets no id and is not shown, but it stays in the document,
 * because edits work on the raw list.
 */
async function listEntries(documents: ConfigDocument[], ids: EntryIds): Promise<Entry[]> {
  const entries = documents.flatMap(({ scope, path: document, config }) =>
    readEntries(config).flatMap((written) => {
      const { spec, options } = readEntry(written)
      return typeof spec === 'string' ? [{ spec, options, scope, document, written }] : []
    }),
  )
  const known = await ids.of(entries)
  return entries.map((entry, index) => {
    // Relative specs count from the folder of the document that holds them, not from the project's
    // root.
    const sourcePath = findSourcePath(entry.spec, dirname(entry.document))
    const kind = sourcePath === null ? { parsedKind: 'npm' as const } : { parsedKind: 'path' as const, sourcePath }
    return { ...entry, ...kind, id: known[index]! }
  })
}

function readEntries(config: Values): unknown[] {
  return Array.isArray(config.plugins) ? config.plugins : []
}

/**
 * An entry is either the bare spec or an object with `package` and `options`. The spec is unknown
 * here, since a document can hold anything; callers test or compare it.
 */
function readEntry(entry: unknown): { spec: unknown; options?: unknown } {
  return isRecord(entry) ? { spec: entry.package, options: entry.options } : { spec: entry }
}

/**
 * `edit` gets the list as it is at the moment of writing, not as it was listed. Without a list it
 * gets an empty one, so a first entry creates the key.
 */
async function editEntries(document: string, edit: (entries: unknown[]) => unknown[]): Promise<void> {
  await editDocument(document, (config) => ({ ...config, plugins: edit(readEntries(config)) }))
}

/** The entry is looked for anew: an editor may have changed the list since it was read. */
async function replaceEntry({ document, spec }: Entry, replace: (present: unknown) => unknown[]): Promise<void> {
  await editEntries(document, (entries) => {
    const index = entries.findIndex((entry) => readEntry(entry).spec === spec)
    if (index < 0) throw unknownEntry()
    // One returned value takes the entry's place, an empty list removes it; the neighbours keep
    // their order.
    return entries.toSpliced(index, 1, ...replace(entries[index]))
  })
}

function unknownEntry(): HttpFailure {
  return new HttpFailure(404, 'This plugin is no longer in the configuration.', { code: 'gone' })
}

function documentForEntries(target: ConfigTarget, scope: ConfigScope): Promise<string> {
  return documentFor(placeFor(target, scope), (config) => 'plugins' in config)
}

/** A path that begins at its document leads to the same place from another one. */
function moveSpec({ spec, sourcePath, document }: Entry, to: string): string {
  // Package names, absolute paths and "~/" mean the same everywhere and stay untouched, as does a
  // path that remains in its folder.
  if (sourcePath === undefined || !/^\.\.?[\\/]/.test(spec) || dirname(document) === dirname(to)) return spec
  // "./plugins/a.ts" in /u/c/opencode.json, moved to /u/app/opencode.json, becomes
  // "../c/plugins/a.ts". A target below the new folder comes out as "x/a.ts" and needs the "./",
  // or it would no longer count as a path. Between Windows drives the result is absolute.
  const path = writePath(relative(dirname(to), sourcePath))
  return isAbsolute(path) || path.startsWith('../') ? path : `./${path}`
}

/** In the form in which it stands there; what else an object says is kept. */
function writeEntry(spec: string, options: unknown, present?: unknown): unknown {
  // An object stays an object even when its options are cleared. A bare "one" becomes an object
  // only once it has options: { package: 'one', options: { a: 1 } }.
  if (isRecord(present)) return { ...present, package: spec, options }
  return options === undefined ? spec : { package: spec, options }
}

/** Where a spec leads that names a file or folder; null for a package. */
function findSourcePath(spec: string, base: string): string | null {
  // `fileURLToPath` throws on text that is no URL, hence the check before it.
  if (spec.startsWith('file:///') && URL.canParse(spec)) return fileURLToPath(spec)
  if (spec.startsWith('~/')) return join(homedir(), spec.slice(2))
  return isAbsolute(spec) || /^\.\.?[\\/]/.test(spec) ? resolve(base, spec) : null
}

/** Plugins are encoded one by one: a comma within one is no separator. */
function readSpecs(url: string): string[] {
  // Taken from the raw address, as a decoded query would no longer tell the commas apart:
  // "a%2Cb,c" must give "a,b" and "c".
  const sent = /[?&]specs=([^&#]*)/.exec(url)?.[1] ?? ''
  try {
    return sent
      .split(',')
      .filter(Boolean)
      .map((spec) => decodeURIComponent(spec))
  } catch {
    // `decodeURIComponent` throws on a broken escape such as a lone "%"; that is the caller's
    // mistake, so it is answered with 400.
    throw new HttpFailure(400, 'The names of the plugins cannot be read.')
  }
}

// ---- files in the plugins folders

async function listPluginFiles(places: readonly ConfigPlace[], named: ReadonlySet<string | undefined>): Promise<File[]> {
  const found = await Promise.all(
    places.map(async ({ scope, folder }) => {
      const plugins = join(folder, 'plugins')
      // A place without a plugins folder simply has no files. Sorting makes the order independent
      // of the file system.
      const names = (await readdir(plugins).catch(() => [])).sort()
      return Promise.all(
        names.map(async (fileName): Promise<File[]> => {
          const absolutePath = join(plugins, fileName)
          const kind = await findKind(absolutePath)
          if (!kind || named.has(absolutePath)) return []
          // Derived from the path alone, so nothing has to be stored: the same path has the same
          // id after a restart, and a renamed file has a new one.
          return [{ id: createHash('sha256').update(absolutePath).digest('hex').slice(0, 32), fileName, absolutePath, kind, scope }]
        }),
      )
    }),
  )
  // Two levels to undo: one list per place, and in it a list of one or no file per name.
  return found.flat(2)
}

/**
 * `stat` follows links, so a link counts as what it points to, and a dangling one is left out. A
 * folder counts as a package only if its package.json can be read.
 */
async function findKind(path: string): Promise<File['kind'] | null> {
  const stats = await stat(path).catch(() => null)
  if (stats?.isFile()) return pluginFileName.test(path.slice(dirname(path).length + 1)) ? 'file' : null
  return stats?.isDirectory() && (await readRegularFile(join(path, 'package.json')).catch(() => null)) ? 'package' : null
}
