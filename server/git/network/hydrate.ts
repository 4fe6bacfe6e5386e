import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { RunOptions } from '../../processes/run-program'
import { findUnfinishedWork } from '../changes/status'
import { findCheckout, type Checkout } from '../checkout'
import { runChange } from '../run/change-checkout'
import { describeMessages, tryAskGit, tryGit } from '../run/run-git'
import { hasWithheldParts } from '../worktrees/withheld-parts'
import { bringsLargeFiles, findGap, lacksLargeFiles, readParts, readSubmodules } from './parts'
import { signInVariables, type Credentials } from './remote-credentials'
import { endpointOf, neverAsks } from './remotes'

type Watch = Pick<RunOptions, 'signal' | 'onStart' | 'onMessage'>

/** Submodules in submodules in ... */
const deepest = 8

/**
 * Gets the submodules and large files that are missing, each signed in to as somebody has chosen for it. One that can't be had
 * keeps none of the others away. Answers what went wrong, with their names.
 */
export async function hydrate(
  credentials: Credentials,
  checkout: Checkout,
  remote: string,
  watch: Watch,
): Promise<{ messages: string } | null> {
  const modules = await getSubmodules(credentials, checkout, checkout, watch)
  const failed = [...modules, ...(await getLargeFiles(credentials, checkout, remote, watch).catch((error: Error) => [error.message]))]
  return failed.length > 0 ? { messages: failed.join('\n') } : null
}

/** Takes submodules along that stand where they were before a pull. None is fetched that nobody has asked for. Answers what went wrong. */
export function updateSubmodules(credentials: Credentials, checkout: Checkout, watch: Watch): Promise<string[]> {
  return getSubmodules(credentials, checkout, checkout, { ...watch, leavesAbsent: true })
}

/** Large files that git would have brought with a checkout: only here is it signed in. The window shows those that stay away. */
export async function bringLargeFiles(credentials: Credentials, checkout: Checkout, watch: Watch): Promise<void> {
  const isUsual = (await bringsLargeFiles(checkout.root)) && !(await hasWithheldParts(checkout.root))
  if (isUsual) await getLargeFiles(credentials, checkout, null, watch).catch(() => {})
}

type ModuleWatch = Watch & { leavesAbsent?: boolean }

/** `owner`: where it was chosen who signs in. */
async function getSubmodules(
  credentials: Credentials,
  owner: Checkout,
  checkout: Checkout,
  { leavesAbsent, ...watch }: ModuleWatch,
  depth = 1,
): Promise<string[]> {
  const failed: string[] = []
  const modules = await readSubmodules(checkout.root)
  // Nothing is left out of what they bring, wherever that lies.
  const isWithheld = await hasWithheldParts(checkout.root)
  for (const module of modules) {
    const { path, url } = module
    if (watch.signal?.aborted) return failed
    if (isWithheld) {
      failed.push(`${path}: ${leftOut}`)
      continue
    }
    const folder = join(checkout.root, path)
    const gap = await findGap(checkout.root, module)
    if (gap === 'outdated' || (gap && !leavesAbsent)) {
      try {
        const choice = await credentials.bindings.transportOfPart(owner, 'submodule', endpointOf(url))
        const variables = { ...neverAsks(), ...(await signInVariables(credentials, choice, [url])) }
        await runChange(checkout.root, ['submodule', 'init', '--quiet', '--', path])
        const { isFine, messages } = await tryGit(checkout.root, ['submodule', 'update', '--progress', '--', path], { ...watch, variables })
        // Git tries twice, and says all of it again.
        if (!isFine) failed.push(`${path}: ${[...new Set(describeMessages(messages).split('\n'))].join('\n')}`)
      } catch (error) {
        failed.push(`${path}: ${(error as Error).message}`)
      }
    }
    const inner = depth < deepest && (await isThere(folder)) ? await findCheckout(folder) : null
    if (inner) failed.push(...(await getSubmodules(credentials, owner, inner, { ...watch, leavesAbsent }, depth + 1)))
  }
  return failed
}

async function isThere(folder: string): Promise<boolean> {
  return (await stat(join(folder, '.git')).catch(() => null)) !== null
}

const leftOut = 'This is left out until you have allowed what this checkout would start.'

/** Git LFS writes them, although git itself leaves them out. */
async function hasWithheldLargeFiles(root: string): Promise<boolean> {
  if (!(await hasWithheldParts(root))) return false
  const args = ['ls-files', '-t', '-z', '--', ':(top,attr:filter=lfs)']
  const { output } = await tryAskGit(root, args, { variables: { GIT_LITERAL_PATHSPECS: '0' } })
  return output.split('\0').some((line) => line.startsWith('S '))
}

/** `remote`: null for the one that the branch follows. */
async function getLargeFiles(credentials: Credentials, checkout: Checkout, remote: string | null, watch: Watch): Promise<string[]> {
  const { parts, canFetchLarge } = await readParts(checkout)
  const large = parts.find(({ kind, missing }) => kind === 'lfs' && missing > 0)
  if (!large || watch.signal?.aborted) return []
  if (!canFetchLarge) return ['Git LFS is not installed on this machine.']
  if (await hasWithheldLargeFiles(checkout.root)) return [leftOut]
  const choice = await credentials.bindings.transportOfPart(checkout, 'lfs', large.endpoint)
  const variables = { ...neverAsks(), ...(await signInVariables(credentials, choice, [large.endpoint.displayUrl])) }
  const { isFine, messages } = await tryGit(checkout.root, ['lfs', 'pull', ...(remote ? [remote] : [])], { ...watch, variables })
  if (!isFine) return [describeMessages(messages)]
  // It looks in the last commit alone.
  const unfinished = findUnfinishedWork(checkout.ownData)
  const isHeldBack = unfinished && (await lacksLargeFiles(checkout.root))
  return isHeldBack ? [`Some large files can only be fetched once the ${unfinished} here is finished.`] : []
}
