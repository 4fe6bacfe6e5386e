import { mkdir, readdir, rm, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { ConfigScope } from '../../../src/contract/config'
import { isRecord } from '../../../src/lib/is-record'
import type { Workspace } from '../../files/workspace'
import { HttpFailure } from '../../http/failure'
import { changeDefinition, parseDefinition } from '../editing/definition-text'
import { recordAt, type Values, withValue } from '../editing/differences'
import { editDocument, readDocuments, renameEntry } from '../editing/documents'
import { editText, readText } from '../editing/text-file'
import { checkName, itemPath, moveItem } from '../names'
import { type ConfigPlace, findKnownTarget } from '../places'

// Agents and commands are defined the same way: each by a Markdown file of its own, or by an entry in a document of
// OpenCode. What counts most comes first: files before entries, the project before the user.

/** The folder of the files, which is also the documents' key; and the field for which a file has its text. */
type DefinitionKind = { folder: 'agents' | 'commands' | 'command'; textField: 'system' | 'template' }

export const agentKind: DefinitionKind = { folder: 'agents', textField: 'system' }
export const commandKind: DefinitionKind = { folder: 'commands', textField: 'template' }
/** OpenCode 1 called the folder so, and a later one may still look there. */
export const formerCommandKind: DefinitionKind = { ...commandKind, folder: 'command' }

/** Agents that come with OpenCode. Hidden ones need no mention: those without a file are its helpers. */
export const builtInAgents = new Set(['build', 'plan', 'general', 'explore'])

export type Definition = {
  name: string
  scope: ConfigScope
  path: string
  form: 'md' | 'json'
  /** As they are written, with the file's text among them. */
  fields: Values
}

export async function findDefinitions(kind: DefinitionKind, places: readonly ConfigPlace[], name: string): Promise<Definition[]> {
  const [files, documents] = await Promise.all([findDefinitionFiles(kind, places, name), readDocuments(places)])
  return [
    ...files,
    ...documents.flatMap(({ scope, path, config }): Definition[] => {
      const entries = recordAt(config, kind.folder)
      return Object.hasOwn(entries, name) ? [{ name, scope, path, form: 'json', fields: recordAt(entries, name) }] : []
    }),
  ]
}

/** The definition that switches an agent off. The first one that says anything about it decides. */
export function findSwitchOff(definitions: readonly Definition[]): Definition | undefined {
  const deciding = definitions.find(({ fields }) => typeof fields.disabled === 'boolean')
  return deciding?.fields.disabled === true ? deciding : undefined
}

type Copied = { name: string; /** Where it was copied: the copy may be made elsewhere. */ directory: string | null }

export async function findOriginal(kind: DefinitionKind, workspace: Workspace, { name, directory }: Copied): Promise<Definition[]> {
  return findDefinitions(kind, (await findKnownTarget(directory, workspace)).places, name)
}

/** Without the entries. Rejects when one of the files can't be read. */
export async function findDefinitionFiles(kind: DefinitionKind, places: readonly ConfigPlace[], name: string): Promise<Definition[]> {
  checkName(name)
  const files = await Promise.all(places.map((place) => readDefinitionFile(kind, place, name)))
  return files.flatMap((file) => file ?? [])
}

async function readDefinitionFile(kind: DefinitionKind, place: ConfigPlace, name: string): Promise<Definition | null> {
  const root = join(place.folder, kind.folder)
  const content = await readText(join(root, `${name}.md`))
  if (content === null) return null
  const path = await itemPath({ scope: place.scope, folder: root }, `${name}.md`)
  const { fields, text } = parseDefinition(path, content)
  return { name, scope: place.scope, path, form: 'md', fields: { ...fields, ...(text && { [kind.textField]: text }) } }
}

/** All of them, in the same order. Files that cannot be read are left out: OpenCode does not know them either. */
export async function listDefinitions(kind: DefinitionKind, places: readonly ConfigPlace[]): Promise<Definition[]> {
  const files = await Promise.all(
    places.map(async (place) => {
      const names = (await listFiles(join(place.folder, kind.folder))).filter((path) => path.endsWith('.md'))
      return Promise.all(names.map((path) => readDefinitionFile(kind, place, path.slice(0, -3)).catch(() => null)))
    }),
  )
  const documents = await readDocuments(places)
  const entries = documents.flatMap(({ scope, path, config }) =>
    Object.entries(recordAt(config, kind.folder)).map(([name, fields]): Definition => ({
      name,
      scope,
      path,
      form: 'json',
      fields: isRecord(fields) ? fields : {},
    })),
  )
  return [...files.flat().flatMap((file) => file ?? []), ...entries]
}

const deepestFolder = 5

/** The files below a folder, with "/" between folders. Linked ones count, as they do for OpenCode. */
export async function listFiles(folder: string, below = '', depth = 0): Promise<string[]> {
  const entries = await readdir(join(folder, below), { withFileTypes: true }).catch(() => [])
  const found = await Promise.all(
    entries.map(async (entry) => {
      const path = below ? `${below}/${entry.name}` : entry.name
      const kind = entry.isSymbolicLink() ? await stat(join(folder, path)).catch(() => entry) : entry
      if (kind.isDirectory() && entry.name !== 'node_modules' && depth < deepestFolder) return listFiles(folder, path, depth + 1)
      return kind.isFile() ? [path] : []
    }),
  )
  return found.flat().sort()
}

// ---- changes

/** What a form sends, as changes of a definition: null and empty values take a field away, and a missing one means no. */
export function toChanges(sent: Values, present: Values = {}): Values {
  const changes = Object.entries(sent).filter(([field, value]) => value !== false || present[field] !== undefined)
  return Object.fromEntries(changes.map(([field, value]) => [field, isEmpty(value) ? undefined : value]))
}

function isEmpty(value: unknown): boolean {
  return value === null || value === '' || (Array.isArray(value) && value.length === 0)
}

/** Makes a file for it, with what `original` has besides. Values that are undefined are left out. */
export async function addDefinition(
  kind: DefinitionKind,
  { scope, folder }: ConfigPlace,
  name: string,
  fields: Values,
  original?: Definition,
): Promise<void> {
  const root = join(folder, kind.folder)
  await mkdir(root, { recursive: true })
  const path = await itemPath({ scope, folder: root }, `${name}.md`)
  const copied = original?.form === 'md' ? await readText(original.path) : null
  const all = original?.form === 'json' ? { ...original.fields, ...fields } : fields
  await editText(path, (content) => {
    if (content !== null) throw new HttpFailure(409, `${path} exists already.`, { code: 'file-already-exists' })
    return changeDefinition(path, copied, toFile(kind, all))
  })
}

/** The file or the entry gets another name, and all in it stays. */
export async function renameDefinition(kind: DefinitionKind, { name, scope, path, form }: Definition, newName: string): Promise<void> {
  if (form === 'json') return renameEntry(path, [kind.folder, name], newName)
  const target = await itemPath({ scope, folder: path.slice(0, -`${name}.md`.length) }, `${newName}.md`)
  await mkdir(dirname(target), { recursive: true })
  await moveItem(path, target)
}

/** Fields that are not named stay; undefined takes one away. */
export async function editDefinition(kind: DefinitionKind, { name, path, form }: Definition, changes: Values): Promise<void> {
  if (form === 'md') {
    await editText(path, (content) => {
      if (content === null) throw new HttpFailure(404, `${path} was deleted meanwhile.`, { code: 'gone' })
      return changeDefinition(path, content, toFile(kind, changes))
    })
  } else {
    await editDocument(path, (config) => {
      return withValue(config, [kind.folder, name], { ...recordAt(config, kind.folder, name), ...changes })
    })
  }
}

function toFile({ textField }: DefinitionKind, fields: Values): { fields: Values; text?: string } {
  if (!(textField in fields)) return { fields }
  // Written among the fields before, the text would count beside the new one.
  return { fields: { ...fields, [textField]: undefined }, text: String(fields[textField] ?? '') }
}

export async function removeDefinition(kind: DefinitionKind, { name, path, form }: Definition): Promise<void> {
  if (form === 'md') await rm(path)
  else await editDocument(path, (config) => withValue(config, [kind.folder, name], undefined))
}
