/*
 * Carries out changes that were planned elsewhere: it asks for permission, checks that the files
 * are still as planned, writes them and reports. A plan holds the full text before and after, so
 * `before` serves both for the diff and for noticing that somebody else has written in the
 * meantime. The order matters, because the plan may be old by the time the question is answered.
 */
import { readFile, rm, stat } from 'node:fs/promises'
import { parseTree, printParseErrorCode, type ParseError } from 'jsonc-parser'
import { writeFileSafely } from '../../../storage/json-file'
import type { Metadata } from '../../kernel'
import { ToolFailure, type ToolCall, type ToolResult } from '../tool'
import { diffFile, type FileChange } from './file-diff'
import type { ProjectPath } from './project-path'

/** What one call wants to do to one file. `after` null deletes it; `movedTo` gives it another place. */
export type PlannedChange = { place: ProjectPath; before: string | null; after: string | null; movedTo?: ProjectPath }

/** The text of a file, null when there is none yet. */
export async function readText(place: ProjectPath): Promise<string | null> {
  const entry = await stat(place.absolute).catch(() => null)
  if (!entry) return null
  if (!entry.isFile()) throw new ToolFailure(`${place.shown} is not an ordinary file.`, 'file.unreadable')
  const content = await readFile(place.absolute)
  // Binary content would not survive being decoded as UTF-8 and written back.
  if (content.subarray(0, 8192).includes(0)) throw new ToolFailure(`${place.shown} is a binary file.`, 'file.binary')
  return content.toString('utf8')
}

/** Asks once for all files, changes them and reports the changes as the transcript shows them. */
export async function carryOut(changes: PlannedChange[], call: ToolCall): Promise<ToolResult> {
  // The diffs are made before the question, so that whoever answers it can see them; the result
  // carries the same ones.
  const files = changes.map(describe)
  // A move touches two places, and permission is needed for both.
  const resources = changes.flatMap((change) => [change.place.shown, ...(change.movedTo ? [change.movedTo.shown] : [])])
  await call.allow({ action: 'edit', resources, save: resources, metadata: { files } })
  // All files are checked before the first is written, so one that has changed stops the call
  // while nothing is written yet.
  for (const change of changes) await checkUntouched(change)
  for (const change of changes) await apply(change)
  // Syntax problems do not prevent the writing; they only go along with the result.
  const diagnostics = findProblems(changes)
  return {
    text: summarise(files),
    metadata: { files, ...(Object.keys(diagnostics).length > 0 ? { diagnostics } : {}) },
  }
}

function describe({ place, before, after, movedTo }: PlannedChange): FileChange {
  const change = diffFile(place.shown, before, after)
  return movedTo ? { ...change, movePath: movedTo.shown } : change
}

/** The question may have waited for an hour: what others wrote meanwhile must not be lost. */
async function checkUntouched({ place, before }: PlannedChange): Promise<void> {
  // For a new file both sides are null. If it has appeared since, the text differs from null and
  // is not overwritten.
  if ((await readText(place)) === before) return
  throw new ToolFailure(`${place.shown} was changed by someone else meanwhile. Read it again first.`, 'file.changed')
}

async function apply({ place, after, movedTo }: PlannedChange): Promise<void> {
  const target = movedTo ?? place
  if (after !== null) {
    // The mode comes from the old place, so a script stays executable when it is changed or moved.
    // The mask drops the file type: 0o100755 becomes 0o755.
    const mode = (await stat(place.absolute).catch(() => null))?.mode ?? 0o644
    await writeFileSafely(target.absolute, after, mode & 0o777)
  }
  // The old file goes only after the new one is written, so a failed write does not lose the text.
  if (after === null || movedTo) await rm(place.absolute, { force: true })
}

function summarise(files: FileChange[]): string {
  if (files.length !== 1) return `Changed ${files.length} files.`
  const [file] = files as [FileChange]
  if (file.movePath) return `Moved ${file.file} to ${file.movePath}.`
  return `${{ added: 'Created', deleted: 'Deleted', modified: 'Changed' }[file.status]} ${file.file}.`
}

/** Stands in for a language server: it knows the syntax of JSON. */
function findProblems(changes: PlannedChange[]): Metadata {
  const problems: Metadata = {}
  for (const { place, after, movedTo } of changes) {
    const { absolute } = movedTo ?? place
    if (after === null || !absolute.endsWith('.json')) continue
    const errors: ParseError[] = []
    parseTree(after, errors, { allowTrailingComma: false, disallowComments: true })
    if (errors.length === 0) continue
    problems[absolute] = errors.map((error) => {
      const linesBefore = after.slice(0, error.offset).split('\n')
      const start = { line: linesBefore.length - 1, character: linesBefore.at(-1)!.length }
      return { message: readableErrors[printParseErrorCode(error.error)] ?? 'This is not valid JSON', severity: 1, range: { start } }
    })
  }
  return problems
}

/**
 * The keys are names that `printParseErrorCode` returns; a name not listed here gets the general
 * message.
 */
const readableErrors: Record<string, string> = {
  CommaExpected: 'A comma is missing here',
  ColonExpected: 'A colon is missing here',
  ValueExpected: 'A value is missing here',
  PropertyNameExpected: 'A property name is missing here',
  CloseBraceExpected: 'A closing brace is missing here',
  CloseBracketExpected: 'A closing bracket is missing here',
  EndOfFileExpected: 'The file should end here',
  InvalidCommentToken: 'JSON has no comments',
}
