import { projectIdForPath } from '../../contract/projects'
import { definedOnly } from '../../lib/defined-only'
import { isRecord } from '../../lib/is-record'
import { normalizePath, pathBaseName } from '../../lib/paths'
import { parseModelReference } from '../../runtime/opencode/model-reference'
import { nextProjectColor } from './project-appearance'

/** An image that stands for a project. It lies on the server; `updatedAt` changes with it. */
export type ProjectIconImage = { source: string; updatedAt: number }

/** A folder that the user works in. What is not set is absent. */
export type ProjectRecord = {
  /** Follows from the path. */
  id: string
  path: string
  label?: string
  /** The key of a symbol. */
  icon?: string
  /** Null: it is known to have none. */
  iconImage?: ProjectIconImage | null
  color?: string
  /** A colour behind the image; null: none. */
  iconBackground?: string | null
  defaultAgent?: string
  /** "provider/model" */
  defaultModel?: string
  defaultVariant?: string
  addedAt?: number
  lastOpenedAt?: number
  sidebarCollapsed?: boolean
}

/** The name that a folder has by itself: its last segment, "~" for the user's home. */
export function projectDisplayName(path: string, home?: string): string {
  return home && normalizePath(path) === normalizePath(home) ? '~' : pathBaseName(path)
}

export function projectName({ label, path }: Pick<ProjectRecord, 'label' | 'path'>, home?: string): string {
  return label?.trim() || projectDisplayName(path, home)
}

/** A new project with what every new one gets. */
export function createProject(path: string, known: readonly ProjectRecord[], label = '', now = Date.now()): ProjectRecord {
  return normalizeProject({
    path,
    label: label.trim() || projectDisplayName(path),
    color: nextProjectColor(known),
    addedAt: now,
    lastOpenedAt: now,
  })!
}

// ---- reading records that come from outside

/** Of several records for one folder the first counts. */
export function normalizeProjects(list: unknown): ProjectRecord[] {
  const projects = new Map<string, ProjectRecord>()
  for (const entry of Array.isArray(list) ? list : []) {
    const project = normalizeProject(entry)
    if (project && !projects.has(project.id)) projects.set(project.id, project)
  }
  return [...projects.values()]
}

/** The record in its one form: fields that can't be read are left out, and the rest stands in the same order. */
export function normalizeProject(entry: unknown): ProjectRecord | null {
  const fields = isRecord(entry) ? entry : {}
  const path = normalizePath(fields.path)
  if (!path) return null
  const label = readText(fields.label)
  const defaultModel = readModel(fields.defaultModel)
  return definedOnly({
    id: projectIdForPath(path),
    path,
    // A label that only repeats the path says less than the folder's name.
    label: label && normalizePath(label) === path ? projectDisplayName(path) : label,
    icon: readText(fields.icon),
    iconImage: readIconImage(fields.iconImage),
    color: readText(fields.color),
    iconBackground: readBackground(fields.iconBackground),
    defaultAgent: readText(fields.defaultAgent),
    defaultModel,
    defaultVariant: defaultModel && readText(fields.defaultVariant),
    addedAt: readTime(fields.addedAt),
    lastOpenedAt: readTime(fields.lastOpenedAt),
    sidebarCollapsed: typeof fields.sidebarCollapsed === 'boolean' ? fields.sidebarCollapsed : undefined,
  })
}

function readText(value: unknown): string | undefined {
  return (typeof value === 'string' && value.trim()) || undefined
}

function readTime(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : undefined
}

function readModel(value: unknown): string | undefined {
  const text = readText(value)
  return text && parseModelReference(text) ? text : undefined
}

function readIconImage(value: unknown): ProjectIconImage | null | undefined {
  if (value === null) return null
  const { source, updatedAt } = isRecord(value) ? value : {}
  const [name, time] = [readText(source), readTime(updatedAt)]
  return name !== undefined && time !== undefined ? { source: name, updatedAt: time } : undefined
}

/** The colour goes into style sheets: only plain hex colours pass. */
function readBackground(value: unknown): string | null | undefined {
  if (value === null) return null
  const text = readText(value)
  return text && /^#(?:[0-9a-f]{3,4}|[0-9a-f]{6}|[0-9a-f]{8})$/i.test(text) ? text : undefined
}
