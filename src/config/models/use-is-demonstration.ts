import { useConfigStore } from '../config-store'

/** Whether the demonstration agent is at work, which plays prepared runs and knows none of the real providers. */
export function useIsDemonstration(): boolean {
  return useConfigStore((state) => state.providers.some(({ id }) => id === 'demonstration'))
}
