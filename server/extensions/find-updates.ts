/*
 * Looks in git repositories for newer versions of installed extensions, and installs an extension
 * again from its recorded source. Findings are stored through noteNewer and read back from the
 * list, so a call that skips the check still answers with what was noted before. Updating doesn't
 * depend on an earlier check: it reads the source afresh.
 */
import { manifestSchema } from './manifest'
import type { InstalledExtensions } from './installed'
import { installRefusal, readManifestInRepository, readSourcePath, readSourceRepository } from './package-source'
import { isOlder } from './versions'

const checkedFor = 6 * 60 * 60_000

type Update = { id: string; version: string }

/**
 * Keyed by the object, so each set of extensions has its own clock and can still be garbage
 * collected.
 */
const lastChecks = new WeakMap<InstalledExtensions, number>()

/** Asks the repositories of extensions for newer versions. One that doesn't answer is left for the next time. */
export async function findUpdates(extensions: InstalledExtensions, force: boolean, signal: AbortSignal): Promise<Update[]> {
  const isRecent = Date.now() - (lastChecks.get(extensions) ?? 0) < checkedFor
  if (force || !isRecent) {
    // Set before the first await, so an unforced call that arrives during the check doesn't ask
    // the repositories again.
    lastChecks.set(extensions, Date.now())
    for (const { id, waiting, version: running } of extensions.list().guests) {
      // A waiting version counts before the running one: with 1.0 running and 1.1 waiting, 1.1 in
      // the repository is no update.
      const version = waiting?.version ?? running
      const source = extensions.sourceOf(id)
      if (source?.kind !== 'git') continue
      const newest = await readNewestVersion(source.url, id, signal).catch(() => undefined)
      const found = newest !== undefined && (version === undefined || isOlder(version, newest)) ? newest : null
      if (found !== (extensions.get(id)?.guest.update?.version ?? null)) await extensions.noteNewer(id, found)
    }
  }
  return extensions.list().guests.flatMap(({ id, update }) => (update ? { id, version: update.version } : []))
}

async function readNewestVersion(url: string, id: string, signal: AbortSignal): Promise<string | undefined> {
  const [file] = await readManifestInRepository(url, signal)
  if (!file) return undefined
  const manifest = manifestSchema.safeParse(JSON.parse(new TextDecoder().decode(file.content)))
  // A repository that now holds an extension with another id offers no update.
  return manifest.success && manifest.data.id === id ? manifest.data.version : undefined
}

/** The same extension again, from where it came. */
export async function updateExtension(extensions: InstalledExtensions, id: string, signal: AbortSignal) {
  const source = extensions.sourceOf(id)
  if (!source) throw installRefusal('not-found')
  if (source.kind === 'upload') throw installRefusal('not-found', 'This extension came as a file. Upload a newer one.')
  const { files, isArchive } =
    source.kind === 'git' ? { files: await readSourceRepository(source.url, signal), isArchive: false } : await readSourcePath(source.path)
  return extensions.install(files, source, { replace: true, expected: id, isArchive })
}
