import type { Dirent } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { parse } from 'yaml'
import { isRecord } from '../../../src/lib/is-record'
import { readRegularFile } from '../../storage/regular-file'

/** A Markdown file that defines something: fields between two lines of dashes, then the text. */
export type Definition = { name: string; path: string; fields: Record<string, unknown>; text: string }

const deepestFolder = 5

/**
 * The Markdown files below a folder, or those with one file name. What a file defines is called by its path without the
 * ending, so that "review/security.md" defines "review/security".
 */
export async function readDefinitions(folder: string, fileName?: string): Promise<Definition[]> {
  const paths = (await markdownFiles(folder, '')).filter((path) => !fileName || path.endsWith(`/${fileName}`)).sort()
  const definitions = await Promise.all(paths.map((path) => readDefinition(join(folder, path), path.replace(/\.md$/, ''))))
  return definitions.flatMap((definition) => definition ?? [])
}

async function readDefinition(path: string, name: string): Promise<Definition | null> {
  const content = await readRegularFile(path).then(String, () => null)
  if (content === null) return null
  const match = /^\uFEFF?---[ \t]*\r?\n([\s\S]*?)(?:\r?\n)?---[ \t]*(?:\r?\n|$)/.exec(content)
  if (!match) return { name, path, fields: {}, text: content.trim() }
  const fields = readFields(match[1]!)
  return fields && { name, path, fields, text: content.slice(match[0].length).trim() }
}

/** Null for fields that cannot be read: half a definition would do something its author did not write. */
function readFields(source: string): Record<string, unknown> | null {
  try {
    const fields: unknown = parse(source)
    return fields === null ? {} : isRecord(fields) ? fields : null
  } catch {
    return null
  }
}

async function markdownFiles(folder: string, below: string, depth = 0): Promise<string[]> {
  const entries: Dirent[] = await readdir(join(folder, below), { withFileTypes: true }).catch(() => [])
  const found = await Promise.all(
    entries.map(async (entry) => {
      const path = below ? `${below}/${entry.name}` : entry.name
      // Definitions are often linked from a folder that several projects share.
      const kind = entry.isSymbolicLink() ? await stat(join(folder, path)).catch(() => entry) : entry
      if (kind.isDirectory() && depth < deepestFolder) return markdownFiles(folder, path, depth + 1)
      return kind.isFile() && entry.name.endsWith('.md') ? [path] : []
    }),
  )
  return found.flat()
}
