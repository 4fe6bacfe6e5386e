const browsers: [RegExp, string][] = [
  [/edg(e|a|ios)?\//i, 'Edge'],
  [/opr\//i, 'Opera'],
  [/samsungbrowser\//i, 'Samsung Internet'],
  [/(firefox|fxios)\//i, 'Firefox'],
  [/(chrome|chromium|crios)\//i, 'Chrome'],
  [/safari\//i, 'Safari'],
]
const systems: [RegExp, string][] = [
  [/iphone/i, 'iPhone'],
  [/ipad/i, 'iPad'],
  [/android/i, 'Android'],
  [/windows/i, 'Windows'],
  [/cros/i, 'ChromeOS'],
  [/mac os/i, 'macOS'],
  [/linux/i, 'Linux'],
]

const find = (names: typeof browsers, text: string) => names.find(([pattern]) => pattern.test(text))?.[1]

/** What people call the browser that describes itself like this. Any other text stays as it is. */
export function nameOfBrowser(userAgent: string): string {
  if (!userAgent.startsWith('Mozilla/')) return userAgent
  return [find(browsers, userAgent), find(systems, userAgent)].filter(Boolean).join(' · ') || userAgent
}
