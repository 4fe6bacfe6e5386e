import type { Context } from 'hono'
import { fileReasonStatus, type FileReason } from '../../src/contract/files'
import { HttpFailure } from '../http/failure'

// What calls say when the operating system refuses them a file.

const sentences: Record<FileReason, string> = {
  'not-found': 'File not found',
  'not-directory': 'This path is not a folder.',
  'is-directory': 'This path is a directory.',
  'already-exists': 'There is already something with this name.',
  changed: 'This file has changed on disk since it was opened.',
  'os-permission': 'The operating system refused access to this path.',
  'outside-workspace': 'This path lies outside the workspace.',
  'too-large': 'This file is too large.',
  'invalid-pattern': 'Invalid regular expression',
  'search-unavailable': 'This machine cannot search in files: git is not installed.',
}

/** `sentence`: says more than the usual one. */
export function refusal(reason: FileReason, sentence?: string): HttpFailure {
  return new HttpFailure(fileReasonStatus[reason], sentence ?? sentences[reason], { reason, ...(!sentence && { code: `file-${reason}` }) })
}

const reasonOfErrorCode: Record<string, FileReason> = {
  ENOENT: 'not-found',
  // A segment in the middle of the path is a file, or a link that leads to itself.
  ENOTDIR: 'not-found',
  ELOOP: 'not-found',
  EISDIR: 'is-directory',
  EEXIST: 'already-exists',
  ENOTEMPTY: 'already-exists',
  EACCES: 'os-permission',
  EPERM: 'os-permission',
  EROFS: 'os-permission',
}

const failureOfErrorCode: Record<string, [status: number, sentence: string, fields?: { code: string }]> = {
  ENAMETOOLONG: [400, 'This name is too long.', { code: 'name-too-long' }],
  EINVAL: [400, 'The operating system does not allow this name.', { code: 'name-unusable' }],
  EXDEV: [400, 'Files can only be moved within one disk.', { code: 'other-disk' }],
  ENOSPC: [507, 'The disk is full.', { code: 'disk-full' }],
  EDQUOT: [507, 'The disk is full.', { code: 'disk-full' }],
}

export function errorCode(error: unknown): string {
  return error instanceof Error && 'code' in error ? String(error.code) : ''
}

export function isMissing(error: unknown): boolean {
  return reasonOfErrorCode[errorCode(error)] === 'not-found'
}

/** The refusal that a failed file operation means to the caller; other errors stay as they are. */
export function describeFileError(error: unknown): unknown {
  const reason = reasonOfErrorCode[errorCode(error)]
  if (reason) return refusal(reason)
  const failure = failureOfErrorCode[errorCode(error)]
  return failure ? new HttpFailure(...failure) : error
}

/** A file call: what the operating system refuses becomes its answer. */
export function fileCall(answer: (context: Context) => Promise<Response>): (context: Context) => Promise<Response> {
  return async (context) => {
    try {
      return await answer(context)
    } catch (error) {
      throw describeFileError(error)
    }
  }
}
