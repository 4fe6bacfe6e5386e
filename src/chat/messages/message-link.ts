export type MessageLink = { sessionId: string; messageId: string | null }

/** `origin` is the server's; without one the link is for the installed application. */
export function buildMessageLink(sessionId: string, messageId: string, origin?: string): string {
  if (origin) return `${origin}/?${new URLSearchParams({ session: sessionId, message: messageId })}`
  return `morvalen://session/${encodeURIComponent(sessionId)}?${new URLSearchParams({ message: messageId })}`
}

/** Links to the web count only when they lead to one of `origins`. A session's bare id counts, too. */
export function parseMessageLink(text: string, origins: readonly string[]): MessageLink | null {
  const address = text.trim()
  if (/^ses_[A-Za-z0-9]+$/.test(address)) return { sessionId: address, messageId: null }
  if (!URL.canParse(address)) return null
  const url = new URL(address)
  const sessionId = readSessionId(url, origins)
  return sessionId ? { sessionId, messageId: url.searchParams.get('message') || null } : null
}

function readSessionId(url: URL, origins: readonly string[]): string | null | undefined {
  if (/^https?:$/.test(url.protocol)) return origins.includes(url.origin) ? url.searchParams.get('session') : null
  const [area, sessionId, ...more] = [url.host, ...url.pathname.split('/')].filter(Boolean)
  return url.protocol === 'morvalen:' && area?.toLowerCase() === 'session' && more.length === 0 ? sessionId : null
}
