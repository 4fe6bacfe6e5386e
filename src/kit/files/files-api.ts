import { isPathWithin } from '../../lib/paths'
import { getRuntimeApis, useRuntimeApis } from '../../runtime/apis'
import type { FileAccessOptions, FilesApi } from '../../runtime/files/files-api'
import { createCachedFilesApi } from './cached-files-api'

// The one way in which the views of this room read and change files: all of them share what was read.

const cached = new WeakMap<FilesApi, FilesApi>()

function withCache(files: FilesApi | undefined): FilesApi | undefined {
  if (!files) return undefined
  if (!cached.has(files)) cached.set(files, createCachedFilesApi(files))
  return cached.get(files)
}

/** For code outside the views. */
export function getFilesApi(): FilesApi | undefined {
  return withCache(getRuntimeApis()?.files)
}

export function useFilesApi(): FilesApi | undefined {
  return withCache(useRuntimeApis().files)
}

/** For a file that somebody has opened beside this folder, which need not lie in it. */
export function accessTo(path: string, directory: string): FileAccessOptions {
  return { directory: directory || undefined, allowOutsideWorkspace: isPathWithin(path, directory) ? undefined : true }
}
