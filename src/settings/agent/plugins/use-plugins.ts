import { usePluginsStore, whyPluginsFailed } from '../../../config/catalogues/plugins-store'
import { useProjectsStore } from '../../../sessions/projects/projects-store'
import { useListLoad } from '../kit/lists/use-list-load'

const load = () => usePluginsStore.getState().loadPlugins()

/** The plugins that count in the active project. Reads them when they are first shown, and again for another project. */
export function usePlugins() {
  const projectPath = useProjectsStore((state) => state.getActiveProject()?.path ?? null)
  const entries = usePluginsStore((state) => state.entries)
  const files = usePluginsStore((state) => state.files)
  return { entries, files, ...useListLoad(load, projectPath, whyPluginsFailed) }
}
