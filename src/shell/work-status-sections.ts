import { isExtensionId } from './context-panel/context-surfaces'

// The sections of the work-status panel, their order, and which of them the user hid.

export const workStatusSections = [
  { id: 'session', labelKey: 'chat.workStatus.section.session' },
  { id: 'repository', labelKey: 'chat.workStatus.section.project' },
  { id: 'usage', labelKey: 'chat.workStatus.section.usage' },
  { id: 'telemetry', labelKey: 'chat.workStatus.section.telemetry' },
  { id: 'subagents', labelKey: 'chat.workStatus.section.subagents' },
  { id: 'mcp', labelKey: 'chat.workStatus.section.mcp' },
  { id: 'pinned', labelKey: 'chat.workStatus.section.pinned' },
  { id: 'contextSources', labelKey: 'chat.workStatus.section.contextBreakdown' },
] as const

const builtInIds: readonly string[] = workStatusSections.map((section) => section.id)
const extensionPrefix = 'ext:'

export function extensionSectionId(id: string): string {
  return `${extensionPrefix}${id}`
}

function isExtensionSectionId(id: string): boolean {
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
