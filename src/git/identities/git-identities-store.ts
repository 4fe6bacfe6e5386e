import { create } from 'zustand'
import type { GitIdentities } from '../../contract/git-identities'
import { registerRuntimeReset } from '../../runtime/switch-reset'

type GitIdentitiesState = {
  /** Null until they were read. What was read stays when it can't be read again. */
  known: GitIdentities | null
  failure: string | null
}

const initial: GitIdentitiesState = { known: null, failure: null }

export const useGitIdentitiesStore = create<GitIdentitiesState>()(() => initial)

registerRuntimeReset('caches', () => useGitIdentitiesStore.setState(initial))
