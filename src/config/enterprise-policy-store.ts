import { create } from 'zustand'
import type { EnterprisePolicy } from '../contract/settings'
import { registerSettingBinding } from '../runtime/settings/settings-record'
import { registerRuntimeReset } from '../runtime/switch-reset'

type EnterprisePolicyState = {
  /** Null: the server runs under no policy. */
  policy: EnterprisePolicy | null
  /** Other devices of the network may not reach the server. */
  networkAccessBlocked: boolean
}

const free: EnterprisePolicyState = { policy: null, networkAccessBlocked: false }

/** What the organisation that owns the server's machine allows. The server enforces it; here it only shows. */
export const useEnterprisePolicyStore = create<EnterprisePolicyState>()(() => free)

registerSettingBinding('enterprisePolicy', {
  read: () => useEnterprisePolicyStore.getState().policy,
  write: (policy) => useEnterprisePolicyStore.setState({ policy, networkAccessBlocked: policy?.networkAccessBlocked ?? false }),
})
registerRuntimeReset('caches', () => useEnterprisePolicyStore.setState(free))

export function useEnterpriseMode(): boolean {
  return useEnterprisePolicyStore(({ policy }) => policy !== null)
}
