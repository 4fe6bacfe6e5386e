/** Where the files of a package seem to lie while the application hands them to a page itself. Nothing is ever there. */
export const embeddedPackage = 'https://extension.invalid/'

/** What the pages of an extension may load. `ownFiles`: the sources of the package, of which a page that has all within itself needs none. */
export function packagePolicy(ownFiles: string, origins: readonly string[], mayRun = true): string {
  const own = `${ownFiles} data: blob:`.trim()
  const all = [own, ...origins].join(' ')
  return [
    "default-src 'none'",
    mayRun ? `script-src 'unsafe-inline' 'unsafe-eval' 'wasm-unsafe-eval' ${own}` : "script-src 'none'",
    `style-src 'unsafe-inline' ${all}`,
    `img-src ${all}`,
    `font-src ${all}`,
    `media-src ${all}`,
    `worker-src ${own}`,
    `frame-src ${own}`,
    `connect-src ${all}`,
    "object-src 'none'",
    "form-action 'none'",
    `base-uri ${ownFiles || embeddedPackage}`,
  ].join('; ')
}

/** The same for what no content policy covers: looking up or connecting to a host in advance, and WebRTC. Not every browser knows it. */
export function packageConnections(origins: readonly string[], ...others: string[]): string {
  return `(${[...others, ...origins.map((origin) => `"${origin}/*"`)].join(' ')})`
}
