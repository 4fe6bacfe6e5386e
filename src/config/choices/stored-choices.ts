import { z } from 'zod'
import { blankDirectoryConfig, effectiveVariant, type DirectoryConfigEntry } from '../directory-config'

// What the configuration store keeps over a reload: the choices in each folder. Catalogues come back from
// catalogue-cache.ts; OpenCode's configuration and keys are never stored.

const selectedModel = z.object({ providerId: z.string(), modelId: z.string() })
const selectionSource = z.enum(['auto', 'manual']).catch('auto')
const storedText = z.string().catch('')

export const storedChoice = z.object({
  currentProviderId: storedText,
  currentModelId: storedText,
  currentVariantSelection: z.object({ override: z.string().nullish(), inherited: z.string().optional() }).catch({}),
  currentAgentName: z.string().optional().catch(undefined),
  selectedProviderId: storedText,
  agentModelSelections: z.record(z.string(), selectedModel).catch({}),
  selectionSource,
  agentSelectionSource: selectionSource,
})
const storedPair = z.tuple([z.string(), storedChoice])
type StoredChoice = z.output<typeof storedChoice>

export type StoredChoices = {
  configRuntimeKey: string
  activeDirectoryKey: string
  directories: [directoryKey: string, choice: StoredChoice][]
}

type StateWithChoices = Pick<StoredChoices, 'configRuntimeKey' | 'activeDirectoryKey'> & {
  directoryScoped: Record<string, DirectoryConfigEntry>
}

/** Chats without a project have a folder each, so there is no end to them. */
const mostDirectories = 100

export function pickStoredChoices({ configRuntimeKey, activeDirectoryKey, directoryScoped }: StateWithChoices): StoredChoices {
  return { configRuntimeKey, activeDirectoryKey, directories: pickDirectories(directoryScoped) }
}

let picked: { from: StateWithChoices['directoryScoped']; directories: StoredChoices['directories'] } | null = null

/** Runs with every change of the store, most of which don't touch the folders. */
function pickDirectories(from: StateWithChoices['directoryScoped']): StoredChoices['directories'] {
  if (picked?.from !== from) {
    const newest = Object.entries(from).slice(-mostDirectories)
    picked = { from, directories: newest.map(([key, entry]) => [key, storedChoice.parse(entry)]) }
  }
  return picked.directories
}

/** Nothing of another server is taken over, and nothing that is damaged. */
export function readStoredChoices(stored: unknown, runtimeKey: string): Partial<StateWithChoices & DirectoryConfigEntry> {
  const record = z.object({ configRuntimeKey: z.string(), activeDirectoryKey: z.string(), directories: z.array(z.unknown()) })
  const { data } = record.safeParse(stored)
  if (!data || data.configRuntimeKey !== runtimeKey) return {}
  const pairs = data.directories.map((pair) => storedPair.safeParse(pair).data).filter((pair) => pair !== undefined)
  const directoryScoped = Object.fromEntries(pairs.map(([key, choice]) => [key, toDirectoryConfig(choice)]))
  const { configRuntimeKey, activeDirectoryKey } = data
  return { ...directoryScoped[activeDirectoryKey], configRuntimeKey, activeDirectoryKey, directoryScoped }
}

function toDirectoryConfig(choice: StoredChoice): DirectoryConfigEntry {
  return { ...blankDirectoryConfig, ...choice, currentVariant: effectiveVariant(choice.currentVariantSelection) }
}
