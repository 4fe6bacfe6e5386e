/**
 * What git writes of several files, by file. One that became a link, or the other way round, has two parts, which begin with the
 * same line. Only a line feed ends a line here: files may hold other signs that do so elsewhere.
 */
export function splitPatches(text: string): string[][] {
  const files: string[][] = []
  const headerOf = (part: string) => part.slice(0, part.indexOf('\n'))
  for (const part of text.split(/(?<=^|\n)(?=diff --(?:git|cc) )/).filter(Boolean)) {
    const last = files.at(-1)
    if (last && headerOf(last[0]!) === headerOf(part)) last.push(part)
    else files.push([part])
  }
  return files
}
