import type { FileVersion } from '../../contract/files'
import { translateNow } from '../../i18n/translate-now'
import { isPathWithin, relativePath } from '../../lib/paths'
import { isFileSystemError } from '../../runtime/files/files-api'
import { captureRuntime, type RuntimeGuard } from '../../runtime/runtime-guard'
import { describeFailure } from '../../sessions/describe-failure'
import { requestGitRefresh } from '../../sync/events/git-refresh'
import { placeAfterMoves } from './tabs/workspace-path-moves'
import { getFileDraft, noteSentText, setFileDraft, settleSavedDraft } from './file-drafts'
import { getFilesApi } from './files-api'
import { type DiskText, mergeDraft } from './merge-draft'
import { readFromDisk } from './read-from-disk'
import { writeText } from './text-form'

export type SaveOutcome =
  /** The file holds the text that was unsaved, with what others had written there. */
  | ({ status: 'saved' } & DiskText)
  /** The draft had no unsaved text. */
  | { status: 'unchanged' }
  /** Somebody else has changed the same lines since the text was loaded. Nothing was written. */
  | { status: 'changed' }
  /** The file was deleted, or renamed by another program. Nothing was written. */
  | { status: 'missing' }
  | { status: 'failed'; message: string | undefined }

type SaveOptions = {
  /** The user has seen that the file is another one, or gone, and wants their own text. */
  overwrite?: boolean
}

const savings = new Map<string, Promise<unknown>>()

/** Ends with the saves that have begun. */
export async function whenFilesAreSaved(): Promise<void> {
  await Promise.all(savings.values())
}

/** Writes the unsaved text of a file. Never fails; whatever happens the draft stays until its text is on the disk. */
export async function saveFileDraft(directory: string, named: string, options: SaveOptions = {}): Promise<SaveOutcome> {
  const runtime = captureRuntime()
  const path = await placeAfterMoves(named)
  // The next one has to know which version this one makes.
  const saving = (savings.get(path) ?? Promise.resolve()).then(async () => {
    try {
      return await write(path, options, runtime)
    } catch (error) {
      return describeRefusal(error)
    }
  })
  savings.set(path, saving)
  const outcome = await saving
  if (savings.get(path) === saving) savings.delete(path)
  if (outcome.status === 'saved' && isPathWithin(path, directory)) requestGitRefresh({ directory, paths: [relativePath(path, directory)] })
  return outcome
}

async function write(path: string, { overwrite = false }: SaveOptions, runtime: RuntimeGuard): Promise<SaveOutcome> {
  runtime.assertCurrent()
  // Of two texts on their way, nobody could say later which one the file has.
  const isOneOnItsWay = getFileDraft(path)?.sent !== undefined
  if (isOneOnItsWay && !overwrite && !(await hasTakenNews(path, runtime))) return { status: 'changed' }
  const draft = getFileDraft(path)
  if (!draft) return { status: 'unchanged' }
  const { text, form } = draft
  const expected = overwrite ? undefined : draft.version
  try {
    const version = await writeContent(path, writeText(text, form), expected)
    settleSavedDraft(draft, version)
    return { status: 'saved', text, form, version }
  } catch (error) {
    const { status } = describeRefusal(error)
    if (status === 'failed') noteSentText(draft)
    if (status !== 'changed' || !(await hasTakenNews(path, runtime))) throw error
    return write(path, { overwrite }, runtime)
  }
}

/** Whether the unsaved text now holds what others have written into the file meanwhile. */
async function hasTakenNews(path: string, runtime: RuntimeGuard): Promise<boolean> {
  runtime.assertCurrent()
  const disk = await readFromDisk(path, {}, getFileDraft(path)?.base?.length)
  runtime.assertCurrent()
  const draft = getFileDraft(path)
  const merged = draft && disk.kind === 'text' && disk.isUtf8 ? mergeDraft(draft, disk) : null
  if (merged) setFileDraft(path, merged.draft)
  return merged?.clashes.length === 0
}

async function writeContent(path: string, content: string, expected: FileVersion | undefined): Promise<FileVersion | undefined> {
  const { readFile, writeFile } = getFilesApi() ?? {}
  if (!writeFile) throw new Error(translateNow('filesView.toast.savingNotSupported'))
  try {
    const { success, version } = await writeFile(path, content, { expected })
    if (!success) throw new Error(translateNow('filesView.toast.writeFileFailed'))
    return version
  } catch (error) {
    if (!isFileSystemError(error) || error.reason !== 'changed') throw error
    // An earlier try may have arrived although its answer was lost.
    const found = await readFile?.(path, { fresh: true })
    if (found?.content !== content) throw error
    return found.version
  }
}

function describeRefusal(error: unknown): SaveOutcome {
  const reason = isFileSystemError(error) ? error.reason : undefined
  if (reason === 'changed') return { status: 'changed' }
  if (reason === 'not-found') return { status: 'missing' }
  return { status: 'failed', message: describeFailure(error) }
}
