// Paths as the application writes them: "/" between the segments, none at the end. POSIX, drive-letter ("C:/x")
// and network paths ("//server/share") alike. Nothing here touches the file system, and nothing throws.

const driveRoot = /^[a-z]:\/$/i
const drivePrefix = /^[a-z]:\//i

/** The one form in which paths are compared and stored. Dots are not resolved; no text or only blanks give ''. */
export function normalizePath(value: unknown): string {
  if (typeof value !== 'string') return ''
  let path = value.trim().replaceAll('\\', '/')
  if (path.startsWith('/') && drivePrefix.test(path.slice(1, 4))) path = path.slice(1)
  const isNetworkPath = path.startsWith('//')
  if (path.includes('//')) path = path.replace(/\/{2,}/g, '/')
  if (isNetworkPath) path = `/${path}`
  if (!path.endsWith('/') || path === '/' || driveRoot.test(path)) return path
  return path.replace(/\/+$/, '')
}

/** As normalizePath, with nothing in place of an empty result. */
export function normalizeCandidatePath(value: unknown): string | null {
  return normalizePath(value) || null
}

export function isAbsolutePath(path: unknown): boolean {
  const normalized = normalizePath(path)
  return normalized.startsWith('/') || drivePrefix.test(normalized)
}

/** `path` seen from `base`, with "." and ".." applied; never climbs above the root, drive or share marker. */
export function resolvePath(base: unknown, path: unknown): string {
  const target = normalizePath(path)
  const from = normalizePath(base)
  if (!target) return from
  if (!from || isAbsolutePath(target)) return target

  const prefix = /^(?:[a-z]:|\/{1,2})/i.exec(from)?.[0] ?? ''
  const segments = from.slice(prefix.length).split('/').filter(Boolean)
  for (const segment of target.split('/')) {
    if (segment === '..') segments.pop()
    else if (segment && segment !== '.') segments.push(segment)
  }
  return (prefix.endsWith(':') ? `${prefix}/` : prefix) + segments.join('/')
}

/** Whether `path` is `directory` itself or lies below it. A root contains every path on it. */
export function isPathWithin(path: unknown, directory: unknown): boolean {
  const pathKey = pathComparisonKey(path)
  const directoryKey = pathComparisonKey(directory)
  if (!pathKey || !directoryKey) return false
  return pathKey === directoryKey || pathKey.startsWith(withTrailingSlash(directoryKey))
}

/** The part of `path` below `base`, "." for the base itself, the whole path when it lies elsewhere. */
export function relativePath(path: unknown, base: unknown): string {
  const target = normalizePath(path)
  const from = normalizePath(base)
  if (!target || !from || !isPathWithin(target, from)) return target
  return target.length === from.length ? '.' : target.slice(withTrailingSlash(from).length)
}

/** The folder to open for a file: `directory` while it contains the file, else the file's own folder. */
export function containingDirectory(directory: unknown, path: unknown): string {
  const target = normalizePath(path)
  const folder = normalizePath(directory)
  if (!target || isPathWithin(target, folder)) return folder
  return target.includes('/') ? textBeforeLastSlash(target) : folder || target
}

/** The folder above, null for a root and for a single relative segment. */
export function parentDirectory(path: unknown): string | null {
  const normalized = normalizePath(path)
  if (!normalized.includes('/') || normalized === '/' || driveRoot.test(normalized)) return null
  return textBeforeLastSlash(normalized)
}

/** The last segment; "/" for the root and for no path. */
export function pathBaseName(path: unknown): string {
  return normalizePath(path).split('/').findLast(Boolean) ?? '/'
}

/** The last segment of a path inside a repository, as git names it: a folder keeps its closing "/". */
export function changedFileBasename(path: string): string {
  return path.length < 2 ? path : path.slice(path.lastIndexOf('/', path.length - 2) + 1)
}

/** The path for people to read: their home folder is written "~". */
export function formatPathForDisplay(path: unknown, home: unknown): string {
  const shown = normalizePath(path)
  const homePath = normalizePath(home)
  if (!homePath || homePath === '/' || !isPathWithin(shown, homePath)) return shown
  return shown.length === homePath.length ? '~' : `~${shown.slice(homePath.length)}`
}

/** The file:// address of an absolute path; one that is an address already stays as it is. */
export function toFileUrl(path: string): string {
  // Half a surrogate pair can't be encoded.
  const slashed = path
    .replaceAll('\\', '/')
    .replace(/\p{Surrogate}/gu, '\uFFFD')
    .trim()
  if (/^file:\/\//i.test(slashed)) return slashed
  const absolute = /^[a-z]:/i.test(slashed) ? `/${slashed}` : slashed
  const segments = absolute.split('/').map((segment, index) => {
    return index === 1 && /^[a-z]:$/i.test(segment) ? segment : encodeURIComponent(segment)
  })
  return `file://${segments.join('/')}`
}

/** Windows does not tell letter case apart, POSIX does. */
export function pathComparisonKey(path: unknown): string {
  const normalized = normalizePath(path)
  return drivePrefix.test(normalized) || normalized.startsWith('//') ? normalized.toLowerCase() : normalized
}

function withTrailingSlash(path: string): string {
  return path.endsWith('/') ? path : `${path}/`
}

function textBeforeLastSlash(path: string): string {
  const end = path.lastIndexOf('/')
  if (end === 0) return '/'
  const parent = path.slice(0, end)
  return /^[a-z]:$/i.test(parent) ? `${parent}/` : parent
}
