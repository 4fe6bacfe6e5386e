import { isFileChangeTool, toolNames, normalizeToolName } from '../../lib/tool-names'
import { isPathWithin, normalizePath, resolvePath } from '../../lib/paths'
import type { PartRecord, ToolPart } from '../../runtime/opencode/records'
import {
  getToolFileEntryPath, getToolMetadataFiles, getWriteToolPath, isFinishedToolStatus,
} from '../../runtime/opencode/tool-call-readers'
import { registerRuntimeReset } from '../../runtime/switch-reset'

/** The agent changed files of a folder; without `paths` nobody knows which. */
export type FileChangeNotice = { directory: string; paths?: string[] }

const listeners = new Set<(notice: FileChangeNotice) => void>()

export function onFileChanges(listener: (notice: FileChangeNotice) => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

function publish(folder: string, changed?: readonly string[]): void {
  const directory = normalizePath(folder)
  if (!directory) return
  const resolved = changed && [...new Set(changed.map((path) => resolvePath(directory, path)))]
  const paths = resolved?.filter((path) => isPathWithin(path, directory))
  if (paths?.length === 0) return
  for (const listener of [...listeners]) listener(paths ? { directory, paths } : { directory })
}

/** Sessions whose tools may have changed files that only the end of the step names. */
const sessionsWithUnlistedChanges = new Set<string>()

registerRuntimeReset('middle-caches', () => sessionsWithUnlistedChanges.clear())

export const fileChangeNotifier = {
  /** A tool call has changed. Raises a notice when that was its end. */
  toolTransition(directory: string, before: PartRecord | undefined, after: PartRecord): void {
    if (!isFinishedTool(after) || isFinishedTool(before)) return
    const paths = listChangedPaths(after)
    if (paths) publish(directory, paths)
    else sessionsWithUnlistedChanges.add(after.sessionID)
  },

  /** A step of the agent has ended; `files` are those that differ from before. */
  stepCompleted(directory: string, sessionID: string, files: readonly string[] | undefined): void {
    if (sessionsWithUnlistedChanges.delete(sessionID)) publish(directory, files)
  },

  unknownChange: (directory: string): void => publish(directory),
}

export function notifyUnknownFileChange(directory: string): void {
  fileChangeNotifier.unknownChange(directory)
}

function isFinishedTool(part: PartRecord | undefined): part is ToolPart {
  return part?.type === 'tool' && isFinishedToolStatus(part.state.status)
}

const toolsThatMayChangeAnything = new Set(['shell', 'execute'])
const knownTools = new Set<string>(toolNames)

/** Null when the call may have changed files without naming them. */
function listChangedPaths({ tool, state }: ToolPart): string[] | null {
  const name = normalizeToolName(tool)
  if (!isFileChangeTool(name)) return toolsThatMayChangeAnything.has(name) || !knownTools.has(name) ? null : []
  const files = getToolMetadataFiles('metadata' in state ? state.metadata : undefined)
  // Of a moved file the old place has changed, too.
  const paths = files.flatMap((file) => [getToolFileEntryPath(file), file.file].filter((path) => typeof path === 'string'))
  if (paths.length > 0) return paths
  const path = getWriteToolPath(state.input)
  return path ? [path] : null
}
