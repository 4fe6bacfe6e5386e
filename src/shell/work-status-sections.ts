import { isExtensionId } from './context-panel/context-surfaces'

// The order of the sections in the work-status panel, and which of them the user hid.

const builtInIds: readonly string[] = ['session', 'repository', 'usage', 'telemetry', 'subagents', 'mcp', 'pinned', 'contextSources']
const extensionPrefix = 'ext:'

export function extensionSectionId(id: string): string {
  return `${extensionPrefix}${id}`
}

export function isExtensionSectionId(id: string): boolean {
  return id.startsWith(extensionPrefix) && isExtensionId(id.slice(extensionPrefix.length))
}

function validIds(value: unknown): string[] {
  const isSection = (id: unknown): id is string => typeof id === 'string' && (builtInIds.includes(id) || isExtensionSectionId(id))
  return Array.isArray(value) ? [...new Set(value.filter(isSection))] : []
}

/** The stored order, with the built-in sections it lacks at its end. */
function normalizeWorkStatusSectionOrder(stored: unknown): string[] {
  const order = validIds(stored)
  return [...order, ...builtInIds.filter((id) => !order.includes(id))]
}

/** The order to show: only sections that exist now, those of new extensions last. */
export function mergeWorkStatusSectionOrder(stored: unknown, extensionIds: readonly string[]): string[] {
  const order = normalizeWorkStatusSectionOrder(stored).filter((id) => !isExtensionSectionId(id) || extensionIds.includes(id))
  return [...order, ...extensionIds.filter((id) => !order.includes(id))]
}

export function isWorkStatusSectionVisible(hidden: readonly string[] | null | undefined, id: string): boolean {
  return !hidden?.includes(id)
}

export function sanitizeHiddenWorkStatusSections(value: unknown, keepTelemetry = true): string[] {
  return validIds(value).filter((id) => keepTelemetry || id !== 'telemetry')
}
