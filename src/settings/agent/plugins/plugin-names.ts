import { pluginAddress } from '../../../contract/config'

/** How people call a plugin: the name of its package, file or repository, without folders and versions. */
export function pluginDisplayName(spec: string): string {
  const trimmed = spec.trim()
  if (!trimmed) return spec
  if (isPluginPath(trimmed)) return nameOfPath(trimmed) || trimmed
  if (pluginAddress.test(trimmed)) return nameOfRepository(trimmed) || trimmed
  return pluginPackageName(trimmed)
}

function isPluginPath(spec: string): boolean {
  return /^(?:file:\/\/|\.\.?\/|\/|~\/|[a-z]:[\\/])/i.test(spec)
}

function nameOfPath(path: string): string | undefined {
  const parts = path
    .replace(/^file:\/\//, '')
    .split(/[\\/]+/)
    .filter((part) => part && part !== '.' && part !== '..')
  const isIndex = /^index\.[cm]?[jt]sx?$/.test(parts.at(-1) ?? '')
  return isIndex && parts.length > 1 ? parts.at(-2) : parts.at(-1)
}

function nameOfRepository(address: string): string | undefined {
  return address
    .replace(/#.*$/, '')
    .replace(/\/+$/, '')
    .split(/[/:]/)
    .at(-1)
    ?.replace(/\.git$/, '')
}

/** What stays of a spec without its version: "@scope/name@1.2.3" is the package "@scope/name". */
export function pluginPackageName(spec: string): string {
  // An "@" in an address is none of a version.
  if (pluginAddress.test(spec)) return spec.replace(/#.*$/, '')
  const version = spec.indexOf('@', 1)
  return version < 0 ? spec : spec.slice(0, version)
}
