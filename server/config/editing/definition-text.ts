import { parse, YAMLParseError } from 'yaml'
import { isRecord } from '../../../src/lib/is-record'
import { withLineEndsOf } from '../../../src/lib/keep-line-ends'
import { withPlainLineEnds } from '../../../src/lib/line-ends'
import { HttpFailure } from '../../http/failure'
import { DamagedFile } from './damaged-file'
import type { Values } from './differences'
import { editYaml } from './yaml-edit'

// A Markdown file that defines an agent, a command, a skill or a snippet: fields between two lines of dashes, then a text.

export type DefinitionText = { fields: Values; text: string }

const form = /^(\uFEFF?---[ \t]*\r?\n)((?:[^\n]*\n)*?)(---[ \t]*(?:\r?\n|$))/

export function parseDefinition(path: string, content: string): DefinitionText {
  const [head = '', , source = ''] = form.exec(content) ?? []
  return { fields: parseFields(path, source), text: trimLines(content.slice(head.length)) }
}

function parseFields(path: string, source: string): Values {
  try {
    const fields: unknown = parse(source) ?? {}
    if (isRecord(fields)) return fields
  } catch (error) {
    // Others name no place, as for `*.ts`, which stands for a value that is nowhere.
    if (error instanceof YAMLParseError) {
      // The first line of the file is the one with the dashes.
      const line = (error.linePos?.[0].line ?? 0) + 1
      throw new DamagedFile(path, `The fields of ${path} have an error in line ${line}.`, `Error in line ${line}`, line)
    }
  }
  throw new DamagedFile(path, `The fields of ${path} cannot be read.`, 'Its fields cannot be read')
}

export type DefinitionChange = {
  /** Fields that are not named stay; undefined takes one away. */
  fields?: Values
  /** Left out: it stays. */
  text?: string
}

/** The file with these changes; null stands for a file that is to be made. */
export function changeDefinition(path: string, content: string | null, { fields = {}, text }: DefinitionChange): string {
  const present = content ?? ''
  const old = parseDefinition(path, present)
  const newLine = present.includes('\r\n') ? '\r\n' : '\n'
  const dashes = `---${newLine}`
  const [head = '', open = dashes, source = '', close = dashes] = form.exec(present) ?? []
  const changed = changeFields(path, source, fields)
  const isSame = text === undefined || withPlainLineEnds(trimLines(text)) === withPlainLineEnds(old.text)
  const rest = isSame ? present.slice(head.length) : writeText(text, present.slice(head.length), newLine)
  // Dashes around nothing say nothing. But a text that begins with dashes would be taken for fields.
  const isEmpty = changed === '' && (head === '' || source !== '')
  if (isEmpty && !rest.trimStart().startsWith('---')) return rest.replace(/^\r?\n/, '')
  return open + changed + (rest && !close.endsWith('\n') ? dashes : close) + rest
}

/** Without the empty lines around it. The first line keeps its indentation. */
function trimLines(text: string): string {
  return text.replace(/^(?:[ \t]*\r?\n)+/, '').trimEnd()
}

/** `rest`: the present text with what surrounds it, which stays. */
function writeText(text: string, rest: string, newLine: string): string {
  const trimmed = withPlainLineEnds(trimLines(text))
  const old = trimLines(rest)
  if (!trimmed) return ''
  if (!old) return newLine + trimmed.replaceAll('\n', newLine) + newLine
  const start = rest.indexOf(old)
  const written = rest.slice(0, start) + trimmed + (rest.slice(start + old.length) || '\n')
  return rest.includes('\n') ? withLineEndsOf(rest, written) : written.replaceAll('\n', newLine)
}

function changeFields(path: string, source: string, changes: Values): string {
  try {
    const changed = editYaml(source, changes)
    parse(changed)
    return changed
  } catch {
    throw new HttpFailure(409, `The fields of ${path} are written in a way that cannot be changed here. Change the file itself.`, {
      code: 'fields-unusual',
      path,
    })
  }
}
