/** The first script of the page. Its server has it as long as the page is up to date. */
export function findEntryScript(): string | null {
  return globalThis.document?.querySelector<HTMLScriptElement>('script[type="module"][src]')?.src ?? null
}

const longestWait = 10_000

/** What the server says of a file now, whatever the browser keeps. Null: it doesn't answer. */
export async function askForFile(address: string): Promise<number | null> {
  const answer = await fetch(address, { method: 'HEAD', cache: 'no-store', signal: AbortSignal.timeout(longestWait) }).catch(() => null)
  return answer && answer.status
}
