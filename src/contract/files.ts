import { z } from 'zod'
import { askedStateSchema } from './asked-state'

// The calls below /api/fs, GET /api/find/file and POST /api/morvalen/directory.

/** Why a file call was refused, with the status it is refused with. */
export const fileReasonStatus = {
  'not-found': 404,
  'not-directory': 400,
  'is-directory': 400,
  'already-exists': 409,
  /** The file is not the one that the change was meant for. */
  changed: 409,
  'os-permission': 403,
  'outside-workspace': 403,
  'too-large': 413,
  'invalid-pattern': 400,
  'search-unavailable': 501,
} as const

export type FileReason = keyof typeof fileReasonStatus

/** The reason a server or host names, when it is one this application knows. */
export function readFileReason(value: unknown): FileReason | undefined {
  return typeof value === 'string' && Object.hasOwn(fileReasonStatus, value) ? (value as FileReason) : undefined
}

export const fileLimits = {
  /** Bytes of a text that is read or written whole. */
  textBytes: 64 * 1024 * 1024,
  directoryStatsPaths: 200,
  fileSearchHits: 60,
  contentSearchMatches: 500,
  maxContentSearchMatches: 5000,
  /** Lines of one file, so that a large one leaves room for the others. */
  contentSearchMatchesInFile: 20,
  contentSearchMilliseconds: 10_000,
  /** UTF-16 units of a line that a content search shows. */
  contentSearchLine: 400,
}

// ---- listing and searching

export const directoryEntrySchema = z.object({
  name: z.string(),
  path: z.string(),
  isDirectory: z.boolean(),
  isFile: z.boolean(),
  isSymbolicLink: z.boolean(),
  /** Bytes of a file. */
  size: z.number().optional(),
})
export type DirectoryEntryRecord = z.output<typeof directoryEntrySchema>

export const directoryListingSchema = z.object({
  directory: z.string(),
  entries: z.array(directoryEntrySchema),
  /** Of further entries, for which the application has no paths: it trims them, and takes "\\" for "/". */
  unusableNames: z.array(z.string()).optional(),
  /** When an entry last came or went. Missing when that was only just now: more may follow within the same tick of the disk's clock. */
  mtimeMs: z.number().optional(),
})
export type DirectoryListingAnswer = z.output<typeof directoryListingSchema>

export const directoryStatsRequestSchema = z.object({ paths: z.array(z.string()).max(fileLimits.directoryStatsPaths) })
export const directoryStatsSchema = z.object({
  results: z.array(z.object({ path: z.string(), isDirectory: z.boolean(), reason: z.string().optional(), mtimeMs: z.number().optional() })),
})
export type DirectoryStatsAnswer = z.output<typeof directoryStatsSchema>

export const contentSearchMatchSchema = z.looseObject({
  path: z.string(),
  relativePath: z.string(),
  /** Counts from 1. */
  line: z.number(),
  text: z.string(),
  /** The beginning of the line was cut off. */
  cutStart: z.boolean().optional(),
  /** The matched spans, in UTF-16 units within `text`. */
  ranges: z.array(z.object({ start: z.number(), end: z.number() })),
})
export type ContentSearchMatch = z.output<typeof contentSearchMatchSchema>

export const contentSearchSchema = z.object({
  matches: z.array(contentSearchMatchSchema),
  /** By relative path: how many further lines of a file were found. */
  more: z.record(z.string(), z.number()).optional(),
  /** Why the search ended early. */
  stopped: z.enum(['limit', 'deadline']).optional(),
})
export type ContentSearchAnswer = z.output<typeof contentSearchSchema>

export const filesByNameSchema = z.object({ paths: z.array(z.string()) })
export type FilesByNameAnswer = z.output<typeof filesByNameSchema>

export const nestedRepositoriesSchema = z.object({ repositories: z.array(z.object({ path: z.string() })) })
export type NestedRepositoriesAnswer = z.output<typeof nestedRepositoriesSchema>

// ---- one file

export const fileStatSchema = z.object({
  path: z.string(),
  isFile: z.boolean(),
  size: z.number(),
  mtimeMs: z.number(),
  /** The file lies outside of all projects, and was asked for with `allowOutsideWorkspace`. */
  isReadOnly: z.boolean().optional(),
})
export type FileStatAnswer = z.output<typeof fileStatSchema>

/** Tells whether a file is still the one that was read: both fields are compared for equality. */
export const fileVersionSchema = z.object({ size: z.number(), mtimeMs: z.number() })
export type FileVersion = z.output<typeof fileVersionSchema>

/** The ETag of a file's content, which tells its version without another question. */
export function fileTag({ ino, size, mtimeMs }: FileVersion & { ino: number }): string {
  return `"${ino}-${size}-${mtimeMs}"`
}

export function readFileTag(tag: string | null): FileVersion | undefined {
  const found = /^(?:W\/)?"\d+-(\d+)-(-?[\d.]+)"$/.exec(tag ?? '')
  return found ? { size: Number(found[1]), mtimeMs: Number(found[2]) } : undefined
}

export const filePathRequestSchema = z.object({ path: z.string() })
/**
 * GET /state answers the `state` of a file, or of a folder with all that is in it. Another one by now refuses with the reason "changed".
 * With `names=true` only new names make another one.
 */
export const fileDeleteRequestSchema = filePathRequestSchema.extend({ state: askedStateSchema })
export const fileWriteRequestSchema = z.object({
  path: z.string(),
  content: z.string(),
  /** Only this version is written over: any other refuses with "changed", a file that is gone with "not-found". */
  expected: fileVersionSchema.optional(),
})
export const directoryCreateRequestSchema = z.object({ path: z.string(), allowOutsideWorkspace: z.boolean().optional() })
export const fileRenameRequestSchema = z.object({ oldPath: z.string(), newPath: z.string() })

export const fileChangeSchema = z.object({
  success: z.boolean(),
  path: z.string().optional(),
  /** What a write or an upload has made. */
  version: fileVersionSchema.optional(),
})
export type FileChangeAnswer = z.output<typeof fileChangeSchema>

// ---- previews, home, working directory

export const previewRequestSchema = z.object({
  path: z.string(),
  /** The page runs nothing, and loads only what lies beside it. */
  still: z.boolean().optional(),
  /** The grant of the frame that gives way to this one, which goes on with the page that was open there. */
  after: z.string().optional(),
})
export type PreviewRequest = z.input<typeof previewRequestSchema>

/** `page`: the address behind the grant to begin with, where that isn't the page that was asked for. */
export const previewGrantSchema = z.object({ grant: z.string().min(1), page: z.string().optional() })
export type PreviewGrantAnswer = z.output<typeof previewGrantSchema>

/** Whether something that a page has loaded, or missed, is another file by now. The page that was asked for is not meant. */
export const previewStateSchema = z.object({ isChanged: z.boolean() })
export type PreviewStateAnswer = z.output<typeof previewStateSchema>

export const filesystemHomeSchema = z.object({
  home: z.string(),
  chatsRoot: z.string(),
  canonicalChatsRoot: z.string(),
  canonicalLegacyChatsRoot: z.string(),
})
export type FilesystemHomeAnswer = z.output<typeof filesystemHomeSchema>

export const workingDirectoryRequestSchema = z.object({ path: z.string(), create: z.boolean().optional() })
export const workingDirectorySchema = z.object({ success: z.boolean(), path: z.string(), restarted: z.boolean() })
export type WorkingDirectoryAnswer = z.output<typeof workingDirectorySchema>
