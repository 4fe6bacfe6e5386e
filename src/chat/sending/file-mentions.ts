import { normalizePath, parentDirectory, pathBaseName, relativePath, resolvePath, toFileUrl } from '../../lib/paths'
import { runtimeFetch } from '../../runtime/request'
import { UnattachedFileError } from '../../sessions/attachments/add-attached-file'
import type { AttachedFile } from '../../sessions/attachments/attached-file'
import { createAttachmentRecords } from '../../sessions/attachments/attachment-records'
import { isOfficeDocumentName } from '../../lib/prompt/attachment-types'
import { getRuntimeApis } from '../../runtime/apis'
import { readRefusal } from '../../runtime/call-server'
import { newAttachmentId } from '../../sessions/drafts/composer-input-store'

export function toMentionedAttachment(path: string): AttachedFile {
  const filename = pathBaseName(path)
  const fields = { id: newAttachmentId(), file: new File([], filename), filename, mimeType: 'text/plain', size: 0 }
  return { ...fields, dataUrl: toFileUrl(path), source: 'server', serverPath: path }
}

/** Models can't read office documents: a mentioned one goes out as its text and its images. */
export async function convertMentionedDocuments(attachments: readonly AttachedFile[], directory: string): Promise<AttachedFile[]> {
  const converted: AttachedFile[] = []
  for (const attachment of attachments) {
    const { filename } = attachment
    const serverPath = isOfficeDocumentName(filename) ? serverPathOf(attachment) : null
    if (!serverPath) {
      converted.push(attachment)
      continue
    }
    try {
      const records = await readContent({ ...attachment, serverPath }, directory, converted)
      converted.push(...records.map((record) => ({ ...record, serverPath })))
    } catch (error) {
      throw new UnattachedFileError(filename, error)
    }
  }
  return converted
}

async function readContent(
  { filename, serverPath: path }: AttachedFile,
  directory: string,
  beside: readonly AttachedFile[],
): Promise<AttachedFile[]> {
  const response = await runtimeFetch('/api/fs/raw', { query: { path, directory } })
  if (!response.ok) throw await readRefusal(response)
  const records = await createAttachmentRecords(
    new File([await response.blob()], filename),
    beside.map((file) => file.filename),
  )
  if (!records) throw new Error('The document has no readable content')
  return records
}

/**
 * A new worktree has only what was committed. Whatever else the user chose goes along as it stands where they chose it, and without that
 * place: the agent is not to write there.
 */
export async function bringMissing(
  attachments: readonly AttachedFile[],
  guessed: ReadonlySet<AttachedFile>,
  folder: string,
  chosenIn = folder,
): Promise<AttachedFile[]> {
  if (chosenIn === folder) return [...attachments]
  const { missing } = await dropMissingServerAttachments(attachments)
  const found: AttachedFile[] = []
  for (const file of attachments) {
    const original = { ...file, serverPath: resolvePath(chosenIn, relativePath(file.serverPath, folder)) }
    const isWanted = missing.includes(file) && !guessed.has(file)
    found.push(...((isWanted && (await readContent(original, chosenIn, found).catch(() => null))) || [file]))
  }
  return found
}

/** Null for an attachment that brings its content along. */
function serverPathOf({ dataUrl, serverPath }: AttachedFile): string | null {
  if (!serverPath || !dataUrl.startsWith('file:')) return null
  if (!serverPath.startsWith('file:')) return normalizePath(serverPath)
  return normalizePath(decodeURIComponent(new URL(serverPath).pathname).replace(/^\/(?=[a-z]:)/i, ''))
}

/** OpenCode refuses a whole message for one file that is gone. A folder that can't be listed keeps its files. */
export async function dropMissingServerAttachments(
  attachments: readonly AttachedFile[],
): Promise<{ sendable: AttachedFile[]; missing: AttachedFile[] }> {
  const paths = attachments.map(serverPathOf)
  const folders = [...new Set(paths.flatMap((path) => parentDirectory(path) ?? []))]
  const listings = new Map(await Promise.all(folders.map(async (folder) => [folder, await listPaths(folder)] as const)))
  const isMissing = (_attachment: AttachedFile, index: number) => {
    const path = paths[index]
    return Boolean(path) && listings.get(parentDirectory(path) ?? '')?.has(path!.toLowerCase()) === false
  }
  return { sendable: attachments.filter((attachment, index) => !isMissing(attachment, index)), missing: attachments.filter(isMissing) }
}

/** Whether a link lies at the path of a file that was only named, and leads to keys or out of the project. */
export async function leadsAway(attachment: AttachedFile): Promise<boolean> {
  const path = serverPathOf(attachment)
  if (!path) return false
  const stat = await getRuntimeApis()!
    .files!.statFile?.(path, { optional: true, isOnlyNamed: true })
    .catch(() => null)
  return stat?.isMissing === true
}

async function listPaths(folder: string): Promise<Set<string> | null> {
  try {
    return new Set((await getRuntimeApis()!.files!.listDirectory(folder)).entries.map(({ path }) => normalizePath(path).toLowerCase()))
  } catch (error) {
    const { reason } = error as { reason?: string }
    return reason === 'not-found' || reason === 'not-directory' ? new Set() : null
  }
}
