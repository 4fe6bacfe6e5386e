// What the context panel can show beside the chat, and where it is docked.

const builtInSurfaceModes = ['diff', 'walkthrough', 'file', 'context', 'chat', 'browser', 'git', 'pr', 'notes', 'terminal'] as const

export type BuiltInSurfaceMode = (typeof builtInSurfaceModes)[number]
/** Also the surface of an extension: "plugin:" and its id. */
export type ContextSurfaceMode = BuiltInSurfaceMode | `plugin:${string}`

const pluginPrefix = 'plugin:'
const extensionId = /^[a-z][a-z0-9-]*$/

export function isExtensionId(value: string): boolean {
  return extensionId.test(value)
}

export function pluginSurfaceMode(id: string): ContextSurfaceMode {
  return `${pluginPrefix}${id}`
}

/** Only for a mode that `isPluginSurfaceMode` accepts. */
function pluginIdFromSurfaceMode(mode: string): string {
  return mode.slice(pluginPrefix.length)
}

export function isPluginSurfaceMode(value: unknown): value is `plugin:${string}` {
  return typeof value === 'string' && value.startsWith(pluginPrefix) && isExtensionId(pluginIdFromSurfaceMode(value))
}

export function isBuiltInSurfaceMode(value: unknown): value is BuiltInSurfaceMode {
  return (builtInSurfaceModes as readonly unknown[]).includes(value)
}

export function isContextSurfaceMode(value: unknown): value is ContextSurfaceMode {
  return isBuiltInSurfaceMode(value) || isPluginSurfaceMode(value)
}

// ---- zones

/** The places around the chat, in the order in which they are gone through. */
export const contextZones = ['left', 'right', 'bottom'] as const
export type ContextZone = (typeof contextZones)[number]

/** Where the user docked a surface, the same for every folder. A mode that is missing here is docked right. */
export type ContextSurfaceZones = { [Mode in ContextSurfaceMode]?: Exclude<ContextZone, 'right'> }

export function zoneOfSurface(zones: ContextSurfaceZones, mode: ContextSurfaceMode): ContextZone {
  return zones[mode] ?? 'right'
}

export function withSurfaceZone(zones: ContextSurfaceZones, mode: ContextSurfaceMode, zone: ContextZone): ContextSurfaceZones {
  const { [mode]: _previous, ...others } = zones
  return zone === 'right' ? others : { ...others, [mode]: zone }
}

/** Keeps the entries of a stored value that name a surface and a zone. */
export function readSurfaceZones(value: unknown): ContextSurfaceZones {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return {}
  const entries = Object.entries(value).filter(([mode, zone]) => isContextSurfaceMode(mode) && (zone === 'left' || zone === 'bottom'))
  return Object.fromEntries(entries)
}
