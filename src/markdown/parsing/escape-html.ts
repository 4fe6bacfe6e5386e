const escapes: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }

export function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => escapes[character] ?? character)
}

/** For text out of markdown, where "&ouml;" already stands for one character. */
export function escapeWrittenText(text: string): string {
  return text.replace(/[<>"']|&(?!(?:#\d{1,7}|#x[\da-f]{1,6}|\w+);)/gi, (character) => escapes[character] ?? character)
}

const characters: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', '#39': "'", nbsp: '\u00A0' }

/** Undoes what `escapeHtml` and the browser write; any other name is text. */
export function unescapeHtml(html: string): string {
  return html.includes('&') ? html.replace(/&(amp|lt|gt|quot|#39|nbsp);/g, (_, name: string) => characters[name] ?? '') : html
}

/**
 * For markup that a browser wrote. Not all of them escape "<" in attributes, and whoever looks for elements in the text of the
 * markup would find some inside a title.
 */
export function escapeAttributes(html: string): string {
  return html.replace(
    /<[a-z][\w-]*(?: [^\s"=<>]+="[^"]*")+>/gi,
    (tag) => `<${tag.slice(1, -1).replace(/[<>]/g, (character) => escapes[character] ?? character)}>`,
  )
}
