/**
 * Cuts changelog text into sections, one for each heading with a version and a date. A section
 * reaches to the next such heading or the end; text before the first belongs to none.
 */
export type ChangelogSection = { version: string; date: string; start: number; end: number; raw: string }

/** In the order in which they stand. */
export function parseChangelogSections(notes: string): ChangelogSection[] {
  const headings = [...notes.matchAll(/^## \[(\d+\.\d+\.\d+)\] - (\d{4}-\d{2}-\d{2})[^\S\n]*$/gm)]
  return headings.map(({ 1: version = '', 2: date = '', index: start }, position) => {
    const end = headings[position + 1]?.index ?? notes.length
    return { version, date, start, end, raw: notes.slice(start, end).trim() }
  })
}
