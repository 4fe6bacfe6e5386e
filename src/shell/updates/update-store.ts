import { create } from 'zustand'
import type { UpdateCheckResult } from '../../contract/updates'
import type { ClientSurface } from '../../runtime/app-descriptor'
import type { UpdateProgress } from '../../runtime/desktop-updates'
import { registerRuntimeReset } from '../../runtime/switch-reset'

export type UpdateState = {
  info: UpdateCheckResult | null
  checking: boolean
  available: boolean
  /** What went wrong last. */
  error: unknown
  downloading: boolean
  downloaded: boolean
  installing: boolean
  progress: UpdateProgress | null
  /** Whose update is meant: a shell's own, or for "web" the server's. */
  runtimeType: ClientSurface
  isDialogOpen: boolean
  /** A newer version of the server's OpenCode, as that has told. */
  newerOpenCode: string | null
}

const unchecked = { info: null, checking: false, available: false, error: null, isDialogOpen: false }

export const useUpdateStore = create<UpdateState>()(() => ({
  ...unchecked,
  downloading: false,
  downloaded: false,
  installing: false,
  progress: null,
  runtimeType: 'web',
  newerOpenCode: null,
}))

// A shell's own update holds for every server.
registerRuntimeReset('caches', () => {
  useUpdateStore.setState(({ runtimeType }) => ({ newerOpenCode: null, ...(runtimeType === 'web' ? unchecked : { checking: false }) }))
})
