/*
 * Turns a folder, a zip archive or a repository into one form: files in memory with paths relative
 * to the top of the package. A local path leads either to `unpack` or to a walk through the
 * folder, and an address goes through `fromRepository`, which picks the version and translates
 * failures. Local reading counts files and bytes as it goes and stops at the first excess.
 * Expected failures leave as an `HttpFailure` with a code from the table below.
 */
import { lstat, readdir, readFile, stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { extensionLimits, extensionManifestName, type InstallFailure } from '../../src/contract/extensions'
import { listTags, RepositoryFailure, readRepository } from '../config/skills/skill-repository'
import { isMissing } from '../files/file-failures'
import { HttpFailure } from '../http/failure'
import { readZipArchive } from '../storage/zip-archive'
import { findNewestVersion } from './versions'

// Where packages come from. Each source gives plain files, and nothing of them has run by then.

export type PackageFile = { path: string; content: Uint8Array; isExecutable: boolean }

/**
 * Status and usual sentence for each code. As the record is typed by the code's union, a new code
 * doesn't compile until it has an entry here.
 */
const sentences: Record<InstallFailure['code'], [status: number, sentence: string]> = {
  'invalid-path': [400, 'Write the full path of a folder or a zip archive.'],
  'invalid-url': [400, 'Use an https or ssh address.'],
  'not-found': [404, 'There is nothing at this place.'],
  'invalid-manifest': [400, 'The manifest of this package has a mistake.'],
  'already-installed': [409, 'This extension is installed already.'],
  'missing-build': [400, 'The package lacks a file that its manifest names. It may have to be built first.'],
  'host-too-old': [409, 'This extension needs a newer Morvalen.'],
  'reserved-id': [400, 'No extension may have this id.'],
  'clone-failed': [400, 'The repository could not be read.'],
  'clone-auth-failed': [403, 'This repository needs a sign-in.'],
  'extract-failed': [400, 'This archive could not be unpacked.'],
  'enterprise-mode': [403, 'The organization that manages this machine allows no extensions.'],
  'too-large': [
    413,
    `This package is too large. It may have ${extensionLimits.files} files and ${extensionLimits.unpackedBytes / 1024 / 1024} MB.`,
  ],
}

/**
 * A caller may replace the sentence but not the status, which follows from the code.
 */
export function installRefusal(
  code: InstallFailure['code'],
  sentence = sentences[code][1],
  more: Partial<InstallFailure> = {},
): HttpFailure {
  return new HttpFailure(sentences[code][0], sentence, { code, ...more })
}

export function manifestMissing(): HttpFailure {
  return installRefusal('invalid-manifest', `There is no ${extensionManifestName} at the top of this package.`)
}

/** A folder or an archive. */
export async function readSourcePath(path: string): Promise<{ files: PackageFile[]; isArchive: boolean }> {
  // `stat` follows links, so the path itself may be a link to a folder or an archive. Errors other
  // than a missing place pass unchanged.
  const stats = await stat(path).catch((error: unknown) => Promise.reject(isMissing(error) ? installRefusal('not-found') : error))
  if (stats.isFile()) {
    // This is the packed size, checked before anything is read. `unpack` checks the unpacked size
    // separately.
    if (stats.size > extensionLimits.packageBytes) throw installRefusal('too-large')
    return { files: await unpack(await readFile(path)), isArchive: true }
  }
  // Before everything that somebody may have in a folder is read.
  if (!(await stat(join(path, extensionManifestName)).catch(() => null))) throw manifestMissing()
  const files: PackageFile[] = []
  let left: number = extensionLimits.unpackedBytes
  // All levels share `files` and `left`, so the limits hold for the whole tree and not for each
  // folder. `start` joins names with "/" on every platform.
  async function collect(folder: string, start: string): Promise<void> {
    for (const entry of await readdir(folder, { withFileTypes: true })) {
      const place = join(folder, entry.name)
      if (entry.isDirectory() && !isGitFolder(entry.name)) await collect(place, `${start}${entry.name}/`)
      // Links stay behind: what they lead to is no part of the package.
      if (!entry.isFile()) continue
      const { size, mode } = await lstat(place)
      // Checked before the content is read, so an oversized file never gets into memory. Exactly
      // the allowed number of files passes, and the next one is refused.
      if ((left -= size) < 0 || files.length >= extensionLimits.files) throw installRefusal('too-large')
      // 0o100 is the owner's right to execute: a mode of 0o755 has it, 0o644 doesn't.
      files.push({ path: start + entry.name, content: await readFile(place), isExecutable: (mode & 0o100) !== 0 })
    }
  }
  await collect(path, '')
  return { files, isArchive: false }
}

/** The state of its newest version tag, or else of its main branch. */
export async function readSourceRepository(url: string, signal: AbortSignal): Promise<PackageFile[]> {
  return fromRepository(url, signal, async ({ files, read }) => {
    // Contents are matched to files by position, so `read` has to keep the order of the list it
    // gets.
    const contents = await read(files)
    return files.map(({ path, isExecutable }, index) => ({ path, isExecutable, content: contents[index]! }))
  })
}

/**
 * Reads the manifest alone, for a look before the whole package is fetched. If it is missing at
 * the top or too large, the list is empty and nothing is thrown, so callers have to check.
 */
export async function readManifestInRepository(url: string, signal: AbortSignal): Promise<PackageFile[]> {
  return fromRepository(url, signal, async ({ files, read }) => {
    const manifests = files.filter(({ path, size }) => path === extensionManifestName && size < largestManifest)
    return (await read(manifests)).map((content) => ({ path: extensionManifestName, isExecutable: false, content }))
  })
}

const largestManifest = 1024 * 1024

async function fromRepository<Result>(
  url: string,
  signal: AbortSignal,
  read: Parameters<typeof readRepository<Result>>[2],
): Promise<Result> {
  try {
    const access = { signal, signIn: {} }
    // One signal serves both steps, so aborting can end the listing of tags as well as the
    // reading.
    return await readRepository(url, { ...access, tag: findNewestVersion(await listTags(url, access)) }, read)
  } catch (error) {
    if (!(error instanceof RepositoryFailure)) throw error
    throw installRefusal(error.kind === 'authRequired' ? 'clone-auth-failed' : 'clone-failed', error.message, { reason: error.code })
  }
}

/** Archives often have all in one folder: that one is the package then. */
export async function unpack(archive: Uint8Array): Promise<PackageFile[]> {
  let [count, left] = [0, extensionLimits.unpackedBytes as number]
  const unpacked = await readZipArchive(archive, (_path, size) => {
    // The thrown refusal ends the unpacking and keeps its code in the `catch` below. Errors of any
    // other kind become 'extract-failed'.
    if ((left -= size) < 0 || ++count > extensionLimits.files) throw installRefusal('too-large')
    return true
  }).catch((error: unknown) => Promise.reject(error instanceof HttpFailure ? error : installRefusal('extract-failed')))
  const names = [...unpacked.keys()]
  // The shortest path wins, so a manifest in an example deeper down doesn't count. With the
  // manifest in "tool/", the root is "tool/", which splits into two parts and passes. "a/b/"
  // splits into three and is refused. Without any manifest the root is empty and all files are
  // returned, so callers have to look for it themselves.
  const manifest = names.filter((name) => basename(name) === extensionManifestName).sort((one, other) => one.length - other.length)[0]
  const root = manifest?.slice(0, -extensionManifestName.length) ?? ''
  if (root.split('/').length > 2) throw manifestMissing()
  return names
    .filter((name) => name.startsWith(root) && !name.slice(root.length).split('/').some(isGitFolder))
    .map((name) => ({ path: name.slice(root.length), content: unpacked.get(name)!, isExecutable: false }))
}

/** The settings in a git folder can name programs. */
function isGitFolder(name: string): boolean {
  // Also matches the short name "GIT~1" and trailing dots or spaces, which Windows treats as the
  // same folder. ".gitignore" doesn't match.
  return /^(\.git|git~\d)[ .]*$/i.test(name)
}
