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

const missedFiles = new Set<string>()

/** Notes which files of the program the browser could not fetch ahead of their import. */
export function noteMissedFiles(): void {
  const note = ({ target }: Event) => {
    const { rel, href } = target as Partial<HTMLLinkElement>
    if (rel === 'modulepreload' && href) missedFiles.add(href)
  }
  // Such an event only passes the page on its way down to the link.
  document.addEventListener('error', note, true)
}

/** Safari refuses to import a file that it could not fetch ahead, and all that need it, until it was fetched in another way. */
export async function fetchMissedFiles(): Promise<void> {
  await Promise.all([...missedFiles].map(async (address) => {
    await (await fetch(address)).blob()
    missedFiles.delete(address)
  }))
}
