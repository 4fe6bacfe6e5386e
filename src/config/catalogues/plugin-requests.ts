// Addresses of the plugin registry's facts. Specs hold "@", "/" and commas, and there can be many.

/** What stays below every server's and proxy's limit for an address. */
const longestSpecs = 1_500

export function uniquePluginSpecs(specs: readonly string[]): string[] {
  return [...new Set(specs.map((spec) => spec.trim()).filter(Boolean))]
}

/** One list for each request. A spec that is too long by itself goes alone. */
export function chunkPluginSpecs(specs: readonly string[]): string[][] {
  const chunks: string[][] = []
  for (const spec of specs) {
    const last = chunks.at(-1)
    if (last && encodeSpecs([...last, spec]).length <= longestSpecs) last.push(spec)
    else chunks.push([spec])
  }
  return chunks
}

export function pluginRegistryInfoUrl(specs: readonly string[], { refresh = false } = {}): string {
  return `/api/config/plugins/registry?specs=${encodeSpecs(specs)}${refresh ? '&refresh=true' : ''}`
}

/** The commas between them stay plain: the server splits there before it decodes. */
function encodeSpecs(specs: readonly string[]): string {
  return specs.map(encodeURIComponent).join(',')
}
