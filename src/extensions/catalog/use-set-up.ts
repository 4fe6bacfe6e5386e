import { selectSkillsForDirectory, useSkillsStore } from '../../config/catalogues/skills-store'
import { useListLoad } from '../../settings/agent/kit/lists/use-list-load'
import { useMcpServers } from '../../settings/agent/mcp/use-mcp-servers'
import { usePlugins } from '../../settings/agent/plugins/use-plugins'
import { useGuestsStore } from '../state/guests-store'
import type { SetUp } from './entry-state'

/** What is set up already, and how the servers among it do. Reads it when it is first shown. */
export function useSetUp(directory: string | null) {
  const { servers, statusOf, statusError, ...serverLoad } = useMcpServers(directory)
  const { entries: plugins, files: _files, ...pluginLoad } = usePlugins()
  const skills = useSkillsStore((state) => selectSkillsForDirectory(state, directory))
  const skillLoad = useListLoad(useSkillsStore.getState().loadSkills, directory)
  const guests = useGuestsStore((state) => state.guests)
  const loads = [serverLoad, pluginLoad, skillLoad]
  const setUp: SetUp = { servers, plugins, skills, guests }
  return {
    setUp,
    /** Nothing is missing because it could not be read yet. */
    isWhole: loads.every(({ isLoading, hasFailed }) => !isLoading && !hasFailed),
    statusOf,
    statusError,
    hasFailed: loads.some(({ hasFailed }) => hasFailed),
    problem: loads.find(({ problem }) => problem)?.problem ?? null,
    onRetry: () => loads.forEach(({ hasFailed, onRetry }) => hasFailed && onRetry()),
  }
}
