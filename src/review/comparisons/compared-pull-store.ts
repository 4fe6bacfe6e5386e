import { create } from 'zustand'
import type { ComparedPull } from '../../contract/walkthroughs'
import { normalizePath } from '../../lib/paths'
import { registerRuntimeReset } from '../../runtime/switch-reset'

/** The pull requests that somebody looks at, by the folder of their repository. */
export const useComparedPulls = create<{ pulls: Readonly<Record<string, ComparedPull>> }>()(() => ({ pulls: {} }))

export function comparePull(folder: string, { context, number, headSha }: ComparedPull): void {
  useComparedPulls.setState(({ pulls }) => ({ pulls: { ...pulls, [normalizePath(folder)]: { context, number, headSha } } }))
}

registerRuntimeReset('caches', () => useComparedPulls.setState({ pulls: {} }))
