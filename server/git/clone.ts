/*
 * Clones a repository into a folder that is missing or empty, and gives the end as a value rather
 * than as an error when git itself fails. The folder is checked and made first, then git clones
 * into it, then the watcher hears that the files stand, and last come the submodules. Both runs of
 * git share one set of options, so a single signal stops either and progress of both reaches the
 * same watcher. The announcement divides the work: before it a failure removes what was made,
 * after it the clone is kept.
 */
import { existsSync } from 'node:fs'
import { mkdir, readdir, rm, rmdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { NetworkOperation } from '../../src/contract/git-network'
import { describeFileError, isMissing } from '../files/calls'
import { HttpFailure } from '../http/failure'
import { neverAsks } from './remotes'
import { describeMessages, remoteFailureOf, tryGit } from './run-git'

export type ClonePlan = { remoteUrl: string; destination: string; isAnonymous: boolean }
export type CloneEnd = Pick<NetworkOperation, 'state' | 'error'>

type CloneWatch = {
  signal: AbortSignal
  onProgress(progress: NetworkOperation['progress']): void
  onCheckedOut(): Promise<void>
}

/**
 * A folder that does not exist counts as empty. If listing says missing and yet something stands
 * at the path, the path itself becomes the one name, so the length check refuses it.
 */
export async function refuseUsedDestination(destination: string): Promise<void> {
  const names = await readdir(destination).catch((error: unknown) => {
    if (!isMissing(error)) throw describeFileError(error)
    return existsSync(destination) ? [destination] : []
  })
  if (names.length > 0) throw new HttpFailure(409, `${destination} exists and is not empty. Choose another folder.`)
}

/** Until the files stand, a failure takes back all it made. */
export async function clone({ remoteUrl, destination, isAnonymous }: ClonePlan, watch: CloneWatch): Promise<CloneEnd> {
  await refuseUsedDestination(destination)
  // Gives the topmost folder that had to be made, or undefined if the destination was there
  // already. Taking back depends on this difference.
  const firstMade = await mkdir(destination, { recursive: true }).catch((error: unknown) => Promise.reject(describeFileError(error)))
  // An empty value clears the helpers and headers that the user's configuration has listed. Ssh
  // would log in with the user's keys, so it is forbidden.
  const credentials = isAnonymous ? ['-c', 'credential.helper=', '-c', 'http.extraHeader=', '-c', 'protocol.ssh.allow=never'] : []
  const options = {
    signal: watch.signal,
    variables: isAnonymous ? { GIT_ASKPASS: '', SSH_ASKPASS: '' } : neverAsks(),
    onMessage: (text: string) => readProgress(text).forEach(watch.onProgress),
  }
  // Git runs in the destination, so the dot is the target. The two dashes keep an address from
  // being read as an option.
  const cloned = await tryGit(destination, [...credentials, 'clone', '--progress', '--', remoteUrl, '.'], options)
  if (!cloned.isFine) {
    await takeBack(destination, firstMade)
    return watch.signal.aborted ? cancelled : { state: 'failed', error: errorOf(cloned.messages) }
  }
  await watch.onCheckedOut()
  if (!existsSync(join(destination, '.gitmodules'))) return { state: 'succeeded' }
  const completed = await tryGit(destination, [...credentials, 'submodule', 'update', '--init', '--recursive', '--progress'], options)
  return completed.isFine ? { state: 'succeeded' } : { state: 'partial', error: errorOf(completed.messages) }
}

export const cancelled: CloneEnd = { state: 'cancelled', error: { code: 'INTERRUPTED', message: 'It was cancelled.' } }

/** Git clears up after itself when it can; this is for the folders that were made for it. */
async function takeBack(destination: string, firstMade: string | undefined): Promise<void> {
  await rm(join(destination, '.git'), { recursive: true, force: true, maxRetries: 5 })
  if (firstMade === undefined) return
  await rm(destination, { recursive: true, force: true, maxRetries: 5 })
  // With /a/b/c as destination and /a/b made first, c is removed whole, then /a/b, and the loop
  // ends at the shorter /a. A folder that holds something else stays, because rmdir refuses it.
  for (let folder = dirname(destination); folder.length >= firstMade.length; folder = dirname(folder)) await rmdir(folder).catch(() => {})
}

const phases = { 'Receiving objects': 'receiving', 'Resolving deltas': 'resolving', 'Updating files': 'checkout' } as const

function readProgress(text: string): NetworkOperation['progress'][] {
  // One piece of output can hold several reports. "Receiving objects:  45% (9/20)" becomes the
  // phase receiving with 45 percent.
  const reports = text.matchAll(/(Receiving objects|Resolving deltas|Updating files): +(\d+)%/g)
  return [...reports].map(([, phase, percent]) => ({ phase: phases[phase as keyof typeof phases], percent: Number(percent) }))
}

function errorOf(messages: string): NetworkOperation['error'] {
  const failure = remoteFailureOf(messages)
  const code = failure === 'access' ? 'AUTHENTICATION_REQUIRED' : failure === 'network' ? 'UNREACHABLE' : 'FAILED'
  return { code, message: describeMessages(messages) || 'Git was stopped.' }
}
