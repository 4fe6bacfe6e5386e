/** The block between "---" lines at the head of a file, and what follows it. */
export function splitFrontmatter(text: string): { frontmatter: string | null; body: string } {
  const [block, frontmatter] = /^\uFEFF?---[ \t]*\r?\n([\s\S]*?)(?:^|\r?\n)(?:---|\.\.\.)[ \t]*(?:\r?\n|$)/m.exec(text) ?? []
  if (block === undefined || frontmatter === undefined || !text.startsWith(block)) return { frontmatter: null, body: text }
  return { frontmatter, body: text.slice(block.length) }
}
