import { isAbsolutePath, normalizePath } from '../lib/paths'

/** The key under which the configuration store keeps a folder, which is also its path. Null for what is no folder. */
export function directoryKeyOf(directory: string | null | undefined): string | null {
  const path = normalizePath(directory)
  return isAbsolutePath(path) ? path : null
}
