const longestBeginning = 100_000
/** With comments as browsers read them, so that no script hides in one, and so that each text can be read in one way only. */
const beforePage = /^(?:\xef\xbb\xbf)?(?:\s*(?:<(?:!--(?!-?>)(?:(?!--!?>)[^])*--|\?[^>]*)>\s*)*<!doctype[^>]*>)?/i

/** Runs a script ahead of all others. It stands behind the doctype, without which a page is laid out differently. */
export function beginPage(page: string, script: string): string {
  const start = beforePage.exec(page.slice(0, longestBeginning))![0]
  return `${start}<script>${script}</script>${page.slice(start.length)}`
}

/**
 * Pages without an origin may not keep anything, and their scripts end where they try. What they keep here lasts until they are left.
 * In one line, so that errors of the page still name theirs.
 */
export const passingStorage = [
  "for (const name of ['localStorage', 'sessionStorage']) {",
  'const items = Object.create(null);',
  'const storage = {',
  'getItem: (key) => items[key] ?? null,',
  'setItem: (key, value) => { items[key] = `${value}` },',
  'removeItem: (key) => { delete items[key] },',
  'clear: () => Object.keys(items).forEach(storage.removeItem),',
  'key: (index) => Object.keys(items)[index] ?? null,',
  'get length() { return Object.keys(items).length }',
  '};',
  'const get = (_, key) => key in storage ? storage[key] : items[key];',
  'const set = (_, key, value) => { storage.setItem(key, value); return true };',
  'Object.defineProperty(window, name, { value: new Proxy(items, { get, set }) })',
  '}',
  'document.currentScript.remove()',
].join(' ')
