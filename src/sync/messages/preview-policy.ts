/**
 * The Content-Security-Policy of a page that an extension shows in a sandboxed frame. `origin` is where the page may send
 * requests; `extras` are further sources that the extension is allowed.
 */
export function buildPreviewCsp(origin?: string, extras: readonly string[] = []): string {
  // These texts come from outside: one that holds a separator could add directives of its own.
  const isSource = (source: string | undefined): source is string => Boolean(source) && !/[\s;,]/.test(source!)
  const allowed = extras.filter(isSource)
  const own = "'self' data: blob:"
  const all = [own, ...allowed].join(' ')
  const connections = [origin, ...allowed].filter(isSource)
  return [
    "default-src 'none'",
    `script-src 'unsafe-inline' 'unsafe-eval' 'wasm-unsafe-eval' ${own}`,
    `style-src 'unsafe-inline' ${all}`,
    `img-src ${all}`,
    `font-src ${all}`,
    `media-src ${all}`,
    `worker-src ${own}`,
    `frame-src ${own}`,
    `connect-src ${connections.length > 0 ? connections.join(' ') : "'none'"}`,
    "object-src 'none'",
    "form-action 'none'",
  ].join('; ')
}
