import { existsSync } from 'node:fs'
import { mkdir, readdir, rm, rmdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { GitIdentity, SeenRemote } from '../../../src/contract/git-identities'
import type { GitRemote, NetworkOperation } from '../../../src/contract/git-network'
import { describeFileError, isMissing } from '../../files/file-failures'
import { HttpFailure } from '../../http/failure'
import type { RunOptions } from '../../processes/run-program'
import type { Services } from '../../services'
import { readRegularFile } from '../../storage/regular-file'
import { requireCheckout } from '../checkout'
import { chooseIdentity, requireFitting } from '../identities/choose-identity'
import { isCheckedOut } from '../run/change-checkout'
import { changedHost, describeMessages, remoteFailureOf, tryGit } from '../run/run-git'
import { hydrate } from './hydrate'
import { readProgress } from './read-progress'
import { signInVariables, type Credentials } from './remote-credentials'
import { neverAsks, readRemotes } from './remotes'
import { cancelled } from './transfer'

type ClonePlan = { remoteUrl: string; destination: string; isAnonymous: boolean; identityId?: string }
type CloneEnd = Pick<NetworkOperation, 'state' | 'error'>

type CloneWatch = {
  /** Written into the new repository until its files stand: whatever is cut off can be told from what somebody made there since. */
  id: string
  signal: AbortSignal
  onStart(process: number): void
  onProgress(progress: NetworkOperation['progress']): void
  onCheckedOut(): Promise<void>
}

export async function refuseUsedDestination(destination: string): Promise<void> {
  const names = await readdir(destination).catch((error: unknown) => {
    if (!isMissing(error)) throw describeFileError(error)
    return existsSync(destination) ? [destination] : []
  })
  if (names.length > 0)
    throw new HttpFailure(409, `${destination} exists and is not empty. Choose another folder.`, {
      code: 'folder-used',
      folder: destination,
    })
}

/** Until the files stand, a failure takes back all it made. */
export async function clone(
  credentials: Credentials & Pick<Services, 'identities'>,
  plan: ClonePlan,
  watch: CloneWatch,
): Promise<CloneEnd> {
  const { remoteUrl, destination, identityId } = plan
  const identity = identityId ? credentials.identities.require(identityId) : null
  await refuseUsedDestination(destination)
  const firstMade = await mkdir(destination, { recursive: true }).catch((error: unknown) => Promise.reject(describeFileError(error)))
  const { signal, onStart } = watch
  const signIn = await findSignIn(credentials, plan, identity).catch(async (error: unknown) => {
    await takeBack(destination, firstMade)
    throw error
  })
  const options = {
    signal,
    onStart,
    variables: { ...neverAsks(), ...signIn },
    // A clone sends nothing.
    onMessage: (text: string) => readProgress(text).forEach((progress) => watch.onProgress(progress as NetworkOperation['progress'])),
  }
  const cloned = await tryGit(destination, ['clone', '--progress', `--config=${mark}=${watch.id}`, '--', remoteUrl, '.'], options)
  if (!cloned.isFine && !(await isCheckedOut(destination, signal))) {
    await takeBack(destination, firstMade)
    return signal.aborted ? cancelled : { state: 'failed', error: errorOf(cloned.messages) }
  }
  await tryGit(destination, ['config', '--remove-section', 'morvalen'])
  await watch.onCheckedOut()
  const problem = await complete(credentials, plan, identity, options).catch((error: Error) => error.message)
  return problem === null ? { state: 'succeeded' } : { state: 'partial', error: errorOf(problem) }
}

/** The files stand, and whatever fails now leaves them. Answers what is missing. */
async function complete(
  credentials: Credentials,
  { destination, isAnonymous }: ClonePlan,
  identity: GitIdentity | null,
  options: RunOptions,
): Promise<string | null> {
  const checkout = await requireCheckout(destination)
  if (identity) await chooseIdentity(credentials, checkout, identity, seenRemote(await readRemotes(destination)))
  if (!isAnonymous) return (await hydrate(credentials, checkout, 'origin', options))?.messages ?? null
  const { isFine, messages } = await tryGit(destination, ['submodule', 'update', '--init', '--recursive', '--progress'], options)
  return isFine ? null : messages
}

async function findSignIn(credentials: Credentials, { remoteUrl, destination, isAnonymous }: ClonePlan, identity: GitIdentity | null) {
  const transport = isAnonymous
    ? ({ transport: 'anonymous' } as const)
    : identity
      ? requireFitting(credentials, identity, [remoteUrl])
      : await credentials.bindings.transportAt(destination, [remoteUrl])
  return signInVariables(credentials, transport, [remoteUrl])
}

function seenRemote([remote]: GitRemote[]): SeenRemote | null {
  return remote ? { name: remote.name, fetch: remote.fetch.fingerprint, push: remote.push.fingerprint } : null
}

const mark = 'morvalen.clone'

/** The server was stopped in the middle. What is left would be in the way of the next try. */
export async function takeBackHalf(destination: string, id: string): Promise<void> {
  const config = await readRegularFile(join(destination, '.git', 'config')).then(String, () => '')
  if (!config.includes(id)) return
  for (const name of await readdir(destination)) await rm(join(destination, name), { recursive: true, force: true, maxRetries: 5 })
}

/** Git clears up after itself when it can; this is for the folders that were made for it. */
async function takeBack(destination: string, firstMade: string | undefined): Promise<void> {
  await rm(join(destination, '.git'), { recursive: true, force: true, maxRetries: 5 })
  if (firstMade === undefined) return
  await rm(destination, { recursive: true, force: true, maxRetries: 5 })
  for (let folder = dirname(destination); folder.length >= firstMade.length; folder = dirname(folder)) await rmdir(folder).catch(() => {})
}

function errorOf(messages: string): NetworkOperation['error'] {
  const failure = remoteFailureOf(messages)
  const isNewHost = /host key is known for|Host key verification failed/.test(messages) && !changedHost.test(messages)
  const code = isNewHost
    ? 'UNKNOWN_HOST'
    : failure === 'access'
      ? 'AUTHENTICATION_REQUIRED'
      : failure === 'network'
        ? 'UNREACHABLE'
        : 'FAILED'
  return { code, message: describeMessages(messages) || 'Git was stopped.' }
}
