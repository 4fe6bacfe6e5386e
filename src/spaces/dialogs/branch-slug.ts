/** A name for a branch out of any text. */
export function spaceBranchSlug(text: string): string {
  const plain = text
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
  const joined = plain
    .replace(/[^a-z0-9._/-]+/g, '-')
    .replace(/\/+/g, '/')
    .replace(/\.+/g, '.')
    .replace(/-+/g, '-')
  const segments = joined.split('/').map((segment) => segment.replace(/^[-.]+|[-.]+$/g, '').replace(/\.lock$/, ''))
  return segments.filter(Boolean).join('/') || 'space'
}
