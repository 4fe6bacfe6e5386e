/*
 * Turns a link's text into one of a fixed set of wishes, or null, without touching any state. The
 * first word chooses the kind; the path or the query supplies the details.
 */
import { parseUrl } from '../../lib/parse-url'

// Links of the application's own scheme: from notices, the home screen and other applications. Any web page may hold one.

export type PhoneLink =
  | { kind: 'connect'; link: string }
  | { kind: 'session'; sessionId: string; messageId: string | null }
  | { kind: 'draft'; directory: string | null; projectId: string | null }
  | { kind: 'sessions' }
  | { kind: 'settings'; page: string | null }
  /** `isStaged`: what the next commit takes. */
  | { kind: 'changes'; path: string | null; isStaged: boolean }
  | { kind: 'files' }

/** Null: it leads nowhere. */
export function parsePhoneLink(text: string): PhoneLink | null {
  const url = parseUrl(text)
  if (url?.protocol !== 'morvalen:') return null
  const [kind = '', ...rest] = `${url.host}/${url.pathname}`.split('/').filter(Boolean).map(decode)
  // Missing and blank values both become null.
  const read = (name: string) => url.searchParams.get(name)?.trim() || null
  switch (kind.toLowerCase()) {
    case 'connect':
      return { kind: 'connect', link: text }
    case 'session': {
      const sessionId = rest[0] ?? read('id')
      return sessionId ? { kind: 'session', sessionId, messageId: read('message') } : null
    }
    case 'new':
    case 'new-session':
      return { kind: 'draft', directory: read('dir'), projectId: read('project') }
    case 'sessions':
    case 'status':
      return { kind: 'sessions' }
    case 'settings':
      return { kind: 'settings', page: rest[0] ?? read('section') }
    case 'changes':
      // The remaining parts are one file path: `docs/a%20guide.md` gives `docs/a guide.md`.
      return { kind: 'changes', path: rest.join('/') || read('path'), isStaged: read('staged') === 'true' }
    case 'view':
      return views[rest[0]?.toLowerCase() ?? ''] ?? null
    default:
      return null
  }
}

const views: Record<string, PhoneLink> = {
  changes: { kind: 'changes', path: null, isStaged: false },
  files: { kind: 'files' },
  mcp: { kind: 'settings', page: 'mcp' },
  instances: { kind: 'settings', page: 'remote-instances' },
  update: { kind: 'settings', page: 'about' },
}

/**
 * A malformed percent sequence makes `decodeURIComponent` throw; that part is then kept as written
 * and the link still counts.
 */
function decode(part: string): string {
  try {
    return decodeURIComponent(part)
  } catch {
    return part
  }
}
