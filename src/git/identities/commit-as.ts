/*
 * Sets one identity for a number of projects, one after the other. For each it reads what the
 * repository holds, skips it if it has its own, and otherwise saves the choice, trying again for a
 * while if the server refuses the directory. A failure ends in a warning that names the project,
 * and the next one follows.
 */
import type { GitIdentity } from '../../contract/git-identities'
import { translateNow } from '../../i18n/translate-now'
import { pause } from '../../lib/pause'
import { pathBaseName } from '../../lib/paths'
import { ServerCallError } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { useAccountsStore } from '../../accounts/accounts-store'
import { explainFailure } from '../../sessions/describe-failure'
import { toast } from '../../ui/toast'
import { getGitRemotes } from '../../sessions/worktrees/read-remotes'
import { findPrimaryRemote, seenRemote } from './choose-identity'
import { findMisfit } from './identity-fit'
import { getRepositoryIdentity, putRepositoryIdentity } from './identities-api'
import { addressesOf } from './remote-addresses'

/** For projects that were just added. Repositories that name somebody themselves stay as they are, and other folders have no commits. */
export async function commitAs(identity: GitIdentity, directories: readonly string[]): Promise<void> {
  // Taken before the first await. If the connection is another one later, the remaining
  // directories don't belong to it, so the loop stops and no warning appears.
  const runtime = captureRuntime()
  for (const directory of directories) {
    // A folder that can't be read becomes null and is passed over without a message.
    const held = await getRepositoryIdentity(directory).catch(() => null)
    if (!runtime.isCurrent()) return
    if (!held || held.isOwn) continue
    // Caught within the loop, so that one project's failure doesn't keep the others from their
    // turn.
    await choose(identity, directory).catch((error: Error) => {
      if (runtime.isCurrent())
        toast.warning(translateNow('gitView.toast.notCommittingAs', { name: identity.name, project: pathBaseName(directory) }), {
          description: explainFailure(error),
        })
    })
  }
}

/**
 * In milliseconds, counted from the first attempt.
 */
const longestSaving = 5_000

async function choose(identity: GitIdentity, directory: string): Promise<void> {
  // No tracked branch is given, so this takes "origin", or the first remote where none has that
  // name, or null where there are none.
  const remote = findPrimaryRemote(await getGitRemotes(directory), null)
  // Without its key it still names who commits.
  const isReached = remote && !findMisfit(identity, addressesOf(remote), useAccountsStore.getState().hosts)
  // Has no condition: it ends by the return or by the throw. Only a 403 is tried again, and the
  // time is looked at after a failure: one at 4,900 ms still gets another attempt, one at 5,100 ms
  // is thrown.
  for (const begin = Date.now(); ;) {
    try {
      return void (await putRepositoryIdentity(directory, identity.id, isReached ? seenRemote(remote) : null))
    } catch (error) {
      // The server may not have heard yet that this is a project.
      if (!(error instanceof ServerCallError) || error.status !== 403 || Date.now() - begin > longestSaving) throw error
    }
    // Leaves the server time to learn of the project, and keeps the loop from sending requests
    // without a break.
    await pause(200)
  }
}
