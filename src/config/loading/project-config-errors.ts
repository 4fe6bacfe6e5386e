import { OpenCodeApiError } from '../../runtime/opencode/errors'
import { isSameContent } from '../../sync/same-content'
import { useConfigStore, type ProjectConfigError } from '../config-store'

/** OpenCode can't use the configuration files of a project. Null: the failure has another cause. */
export function readProjectConfigError(error: unknown): ProjectConfigError | null {
  if (!(error instanceof OpenCodeApiError) || !error.tag?.startsWith('Config')) return null
  const path = /(?:[a-z]:)?[\\/][^\s"'`]+\.(?:jsonc?|md)/i.exec(error.detail)?.[0] ?? null
  return { name: error.tag, path, message: error.detail }
}

export function setProjectConfigError(directoryKey: string, error: ProjectConfigError | null): void {
  const { [directoryKey]: known, ...others } = useConfigStore.getState().projectConfigErrors
  if (isSameContent(known ?? null, error)) return
  useConfigStore.setState({ projectConfigErrors: error ? { ...others, [directoryKey]: error } : others })
}
