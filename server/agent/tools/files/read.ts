/*
 * Answers a path with a page of a text file, a page of a folder's entries, or an image as a data
 * URI. The path is resolved and permission is asked first, so a refused call does not learn
 * whether the file exists. Text and folders both end in `pageOf`, which keeps to the limits on
 * lines and bytes and names the offset at which the next call goes on.
 */
import { readFile, readdir, stat } from 'node:fs/promises'
import { basename, dirname, extname } from 'node:path'
import { outputLimits } from '../output-limit'
import { ToolFailure, type Tool, type ToolCall, type ToolResult } from '../tool'
import { locateInProject, type ProjectPath } from './project-path'

/**
 * Counted in UTF-16 units, as `slice` does; the rest of a longer line is replaced by dots.
 */
const longestLine = 2000
const largestFile = 32 * 1024 * 1024

const imageTypes: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
}

export const read: Tool<{ path: string; offset?: number; limit?: number }> = async (input, call) => {
  const place = await locateInProject(call.directory, input.path)
  await allowReading(place, call)
  const entry = await stat(place.absolute).catch(() => null)
  if (!entry) throw new ToolFailure(`There is no file or folder named ${input.path}.`, 'file.missing')
  const page = { offset: Math.max(1, Math.floor(input.offset ?? 1)), limit: Math.max(1, Math.floor(input.limit ?? outputLimits.lines)) }
  if (entry.isDirectory()) return pageOf('directory', await listEntries(place.absolute), page)
  if (!entry.isFile()) throw new ToolFailure(`${input.path} is not an ordinary file.`, 'file.unreadable')
  // The whole file is loaded even for a short page, so its size is checked before.
  if (entry.size > largestFile) throw new ToolFailure(`${input.path} is too large to be read.`, 'file.unreadable')

  const content = await readFile(place.absolute)
  const mime = imageTypes[extname(place.absolute).toLowerCase()]
  // Images come before the test for binary content, which would refuse most of them.
  if (mime) {
    const uri = `data:${mime};base64,${content.toString('base64')}`
    return { text: `Image ${place.shown}`, files: [{ type: 'file', uri, mime, name: basename(place.absolute) }] }
  }
  if (content.subarray(0, 8192).includes(0)) throw new ToolFailure(`${input.path} is a binary file.`, 'file.binary')
  const lines = content.toString('utf8').split('\n')
  // A line break at the end closes the last line and starts no new one: "a\nb\n" has two lines,
  // and an empty file has none.
  if (lines.at(-1) === '') lines.pop()
  return pageOf('file', lines, page)
}

/** Reading outside of the project is a question of its own, asked for the folder. */
export async function allowReading(place: ProjectPath, call: ToolCall): Promise<void> {
  if (!place.inside) {
    const isFolder = (await stat(place.absolute).catch(() => null))?.isDirectory()
    // For a file, or a path that does not exist, the question names the folder around it.
    const folder = isFolder ? place.absolute : dirname(place.absolute)
    await call.allow({
      action: 'external_directory',
      resources: [folder],
      save: [folder],
      metadata: { filepath: place.absolute, parentDir: folder },
      message: 'This lies outside of the project folder.',
    })
  }
  await call.allow({ action: 'read', resources: [place.shown], save: [place.shown] })
}

async function listEntries(path: string): Promise<string[]> {
  const entries = await readdir(path, { withFileTypes: true })
  return entries.map((entry) => (entry.isDirectory() ? `${entry.name}/` : entry.name)).sort()
}

function pageOf(type: 'file' | 'directory', lines: string[], page: { offset: number; limit: number }): ToolResult {
  if (page.offset > lines.length && lines.length > 0) {
    throw new ToolFailure(`Line ${page.offset} is behind the end: there are ${lines.length} lines.`, 'file.range')
  }
  const shown: string[] = []
  let bytes = 0
  for (const line of lines.slice(page.offset - 1, page.offset - 1 + page.limit)) {
    const number = type === 'file' ? `${page.offset + shown.length}: ` : ''
    const text = number + (line.length > longestLine ? `${line.slice(0, longestLine)}...` : line)
    bytes += Buffer.byteLength(text) + 1
    // The first line is let through whatever its size, so each page moves the offset on.
    if (bytes > outputLimits.bytes && shown.length > 0) break
    shown.push(text)
  }
  // With 5000 short lines, offset 1 and limit 2000, `next` is 2001 and the note appears. With
  // exactly 2000 lines, 2001 is past the end and it does not.
  const next = page.offset + shown.length
  const note = next <= lines.length ? `\n\n(File has more lines. Use 'offset' ${next} to read on.)` : ''
  return { text: `<type>${type}</type>\n<content>\n${shown.join('\n')}\n</content>${note}` }
}
