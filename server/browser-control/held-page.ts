const longestQuestion = 1_000

/**
 * Whether browsers show a page again without asking for it. They do so for simple servers, too, which only tell when a file was changed last:
 * from that browsers guess how long it holds.
 */
export async function isPageHeld(address: string): Promise<boolean> {
  const question = { redirect: 'manual', signal: AbortSignal.timeout(longestQuestion) } as const
  const response = await fetch(address, question).catch(() => null)
  await response?.body?.cancel()
  const rule = response?.headers.get('cache-control') ?? ''
  if (!response?.ok || /no-store|no-cache|max-age=0/.test(rule)) return false
  return rule.includes('max-age') || response.headers.has('last-modified')
}
