/*
 * Lists the files that a pull request changes, read from its diff, and keeps the last 5 such lists
 * for each account book.
 */
import type { ComparedPull } from '../../../src/contract/walkthroughs'
import { listPatchedFiles, type PatchedFile } from '../../../src/lib/patched-files'
import type { ServicesWith } from '../../services'
import type { AccountBook } from '../accounts'
import { findHosting } from './find-hosting'

const mostKept = 5
/**
 * Promises are kept, not results, so callers that come while a diff is still being read share that
 * reading.
 */
const kept = new WeakMap<AccountBook, Map<string, Promise<PatchedFile[]>>>()

/** What a pull request changes. With the same commits that stays the same, so its host is asked once. */
export function readPullFiles(
  services: Pick<ServicesWith<'accounts'>, 'accounts' | 'environment'>,
  { context, number, headSha }: ComparedPull,
): Promise<PatchedFile[]> {
  const own = kept.get(services.accounts) ?? new Map<string, Promise<PatchedFile[]>>()
  kept.set(services.accounts, own)
  const key = JSON.stringify([Object.values(context), number, headSha])
  const reading =
    own.get(key) ??
    findHosting(services, context)
      .readDiff({ ...context, kind: 'pull', number })
      .then(listPatchedFiles)
  // A map keeps the order of insertion. Taking the key out and putting it back moves it to the
  // end, so the first keys are those unused for longest.
  own.delete(key)
  own.set(key, reading)
  // A failure is not kept: the next call asks the host again.
  reading.catch(() => own.delete(key))
  // With six keys, `slice(0, -5)` gives just the first; with five or fewer it gives none.
  for (const old of [...own.keys()].slice(0, -mostKept)) own.delete(old)
  return reading
}
