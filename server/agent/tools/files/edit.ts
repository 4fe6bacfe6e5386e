/*
 * Replaces a text in one project file: the path is checked, the file is read, and old and new
 * content go together to `carryOut`. The refusals here are thrown before that, so they leave the
 * file as it was.
 */
import { ToolFailure, type Tool } from '../tool'
import { writableInProject } from './project-path'
import { carryOut, readText } from './write-files'

export const edit: Tool<{ path: string; oldString: string; newString: string; replaceAll?: boolean }> = async (input, call) => {
  const place = await writableInProject(call.directory, input.path)
  const before = await readText(place)
  if (before === null) throw new ToolFailure(`There is no file named ${input.path}.`, 'file.missing')
  if (input.oldString === '') throw new ToolFailure('The text to replace is empty.', 'edit.empty')
  if (input.oldString === input.newString) throw new ToolFailure('Old and new text are the same.', 'edit.same')

  // Files with Windows line breaks keep them, although the texts of a call have plain ones.
  const windows = before.includes('\r\n')
  const find = windows ? withWindowsBreaks(input.oldString) : input.oldString
  const replacement = windows ? withWindowsBreaks(input.newString) : input.newString

  // Splitting gives one piece more than there are occurrences: `one` in `one two one` gives 3
  // pieces, so 2 places. Joining also keeps a `$&` in the new text literal, which `replace` would
  // not.
  const pieces = before.split(find)
  if (pieces.length === 1) throw new ToolFailure(`The text to replace does not occur in ${input.path}.`, 'edit.missing')
  if (pieces.length > 2 && !input.replaceAll) {
    const where = `The text to replace occurs ${pieces.length - 1} times in ${input.path}.`
    throw new ToolFailure(`${where} Give more of its surroundings, or replace all.`, 'edit.ambiguous')
  }
  return carryOut([{ place, before, after: pieces.join(replacement) }], call)
}

/**
 * The optional `\r` keeps a break that is already `\r\n` from becoming `\r\r\n`.
 */
function withWindowsBreaks(text: string): string {
  return text.replace(/\r?\n/g, '\r\n')
}
