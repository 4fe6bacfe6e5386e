import { create } from 'zustand'
import { useRoutingStore } from '../../../config/models/routing-store'
import type { RoutingConfig } from '../../../contract/routing'
import { captureRuntime } from '../../../runtime/runtime-guard'
import { reportSettingsSaveState } from '../../../runtime/settings/settings-record'
import { registerRuntimeReset } from '../../../runtime/switch-reset'

/** A change may be made more than once: on what shows here, and on what the server has when it is saved. */
export type RoutingChange = (config: RoutingConfig) => RoutingConfig

type RoutingEdits = {
  /** The changes that the server doesn't have yet. What another window changes meanwhile stays. */
  changes: readonly RoutingChange[]
  hasFailed: boolean
}

const none: RoutingEdits = { changes: [], hasFailed: false }

export const useRoutingEdits = create<RoutingEdits>()(() => none)

const makeChanges = (config: RoutingConfig, changes: readonly RoutingChange[]) => changes.reduce((before, change) => change(before), config)

/** The configuration with everything that was changed here; null before it is known. */
export function useEditedRouting(): RoutingConfig | null {
  const config = useRoutingStore((state) => state.config)
  const changes = useRoutingEdits((state) => state.changes)
  return config && makeChanges(config, changes)
}

/** Names and descriptions are typed: they are saved when the typing pauses. */
const pause = 600
let timer: ReturnType<typeof setTimeout> | undefined
let isSaving = false

export function changeRouting(change: RoutingChange): void {
  useRoutingEdits.setState(({ changes }) => ({ changes: [...changes, change] }))
  saveSoon()
}

function saveSoon(): void {
  clearTimeout(timer)
  timer = setTimeout(() => void saveRoutingChanges(), pause)
}

/** Never fails. What could not be saved is kept and goes along with the next change. */
export async function saveRoutingChanges(): Promise<void> {
  clearTimeout(timer)
  const sent = useRoutingEdits.getState().changes
  if (isSaving || sent.length === 0) return
  const runtime = captureRuntime()
  isSaving = true
  reportSettingsSaveState('saving')
  try {
    await saveOnNewest(sent)
    useRoutingEdits.setState(({ changes }) => ({ changes: changes.slice(sent.length), hasFailed: false }))
    reportSettingsSaveState('saved')
  } catch (error) {
    if (runtime.isCurrent()) {
      console.warn('The routing settings could not be saved:', error)
      useRoutingEdits.setState({ hasFailed: true })
    }
    reportSettingsSaveState(runtime.isCurrent() ? 'error' : 'saved')
  }
  isSaving = false
  const { changes, hasFailed } = useRoutingEdits.getState()
  if (changes.length > 0 && !hasFailed) saveSoon()
}

async function saveOnNewest(changes: readonly RoutingChange[]): Promise<void> {
  const runtime = captureRuntime()
  await useRoutingStore.getState().load()
  runtime.assertCurrent()
  const { config, loadError, saveConfig } = useRoutingStore.getState()
  if (!config || loadError) throw new Error(loadError)
  await saveConfig(makeChanges(config, changes))
}

registerRuntimeReset('caches', () => {
  clearTimeout(timer)
  useRoutingEdits.setState(none)
})
