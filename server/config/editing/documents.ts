import { type ParseError, parse, printParseErrorCode } from 'jsonc-parser'
import type { ConfigScope } from '../../../src/contract/config'
import { isRecord } from '../../../src/lib/is-record'
import type { ConfigPlace } from '../places'
import { DamagedFile } from './damaged-file'
import { stepsBetween, type Values } from './differences'
import { editJson, renameMember } from './json-edit'
import { editText, readText } from './text-file'

/** One of OpenCode's own files, opencode.json or opencode.jsonc. */
export type ConfigDocument = { scope: ConfigScope; path: string; config: Values }

/** The documents that exist, what counts most first. */
export async function readDocuments(places: readonly ConfigPlace[]): Promise<ConfigDocument[]> {
  const documents = await Promise.all(
    places.flatMap(({ scope, documents: paths }) =>
      paths.map(async (path) => {
        const text = await readText(path)
        return text === null ? [] : [{ scope, path, config: parseDocument(path, text) }]
      }),
    ),
  )
  return documents.flat()
}

function parseDocument(path: string, text: string): Values {
  const errors: ParseError[] = []
  // Some editors begin a file with a mark that is no part of it.
  const content = text.replace(/^\uFEFF/, ' ')
  const config: unknown = parse(content, errors, { allowTrailingComma: true, allowEmptyContent: true })
  const [error] = errors
  if (error) {
    const line = text.slice(0, error.offset).split('\n').length
    const fault = printParseErrorCode(error.error)
    throw new DamagedFile(path, `${path} has an error in line ${line} (${fault}).`, `Error in line ${line}: ${fault}`, line)
  }
  if (config === undefined) return {}
  if (!isRecord(config)) throw new DamagedFile(path, `${path} does not hold an object.`, 'It does not hold an object')
  return config
}

/** Saves what `edit` changes, and nothing else: comments, order and all that this program does not know stay. */
export async function editDocument(path: string, edit: (config: Values) => Values): Promise<void> {
  await editText(
    path,
    (text) => {
      const config = parseDocument(path, text ?? '')
      const steps = stepsBetween(config, edit(config))
      if (steps.length === 0) return text
      return editJson(text ?? '', steps)
      // Keys of services may lie in it.
    },
    { isPrivate: true },
  )
}

/** The last name of `place` becomes another one; the entry stays where it is. */
export async function renameEntry(path: string, place: readonly string[], name: string): Promise<void> {
  await editText(path, (text) => text && renameMember(text, place, name))
}

/** The document to write something into: the one that holds it, else the one that counts most, else a new one. */
export async function documentFor(place: ConfigPlace, isHeldBy: (config: Values) => boolean): Promise<string> {
  const documents = await readDocuments([place])
  return (documents.find(({ config }) => isHeldBy(config)) ?? documents[0])?.path ?? place.documents.at(-1)!
}
