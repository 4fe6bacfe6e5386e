// The folders in which the chats of isolated spaces work. They lie in the space, and never on the server's own disk.

export function spaceDirectory(spaceId: string): string {
  return `/spaces/${spaceId}`
}

/** Null for every other folder. Somebody's own "/spaces/web" is one, too: only a space's id begins with "s-". */
export function spaceIdOfDirectory(directory: string | null | undefined): string | null {
  const path = directory?.trim().replaceAll('\\', '/') ?? ''
  if (!path.startsWith('/')) return null
  const [root, id = ''] = applyDots(path.split('/'))
  return root === 'spaces' && /^s-[a-z0-9]+$/.test(id) ? id : null
}

/** "/spaces/s-1/../../home" is nobody's space. */
function applyDots(segments: readonly string[]): string[] {
  const applied: string[] = []
  for (const segment of segments) {
    if (segment === '..') applied.pop()
    else if (segment && segment !== '.') applied.push(segment)
  }
  return applied
}
