export type ColorScheme = 'light' | 'dark'

const originalName = 'data-mv-media'

/** Pictures with a version for dark pages follow the application's theme, which the browser knows nothing of. */
export function applyPictureColorScheme(container: HTMLElement, scheme: ColorScheme): void {
  for (const source of container.querySelectorAll('picture > source[media]')) {
    const original = source.getAttribute(originalName) ?? source.getAttribute('media') ?? ''
    const query = original.replace(/\(\s*prefers-color-scheme\s*:\s*(light|dark)\s*\)/gi, (_test, named: string) =>
      named.toLowerCase() === scheme ? '(min-width: 0px)' : '(max-width: -1px)',
    )
    if (query === original) continue
    if (!source.hasAttribute(originalName)) source.setAttribute(originalName, original)
    if (source.getAttribute('media') !== query) source.setAttribute('media', query)
  }
}
