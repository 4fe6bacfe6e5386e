// Safari refuses to import a file that it could not fetch ahead, and all that need it, until the file was fetched in another way.

const missedFiles = new Set<string>()
let fetching: Promise<boolean> | null = null

/** Notes which files of the program the browser could not fetch ahead of their import. */
export function noteMissedFiles(): void {
  const note = ({ target }: Event) => {
    const { rel, href } = target as Partial<HTMLLinkElement>
    if (rel === 'modulepreload' && href) missedFiles.add(href)
  }
  // The error of a link only passes the page on its way down to it.
  document.addEventListener('error', note, true)
}

/** Imports a part of the program, and once more if files were missing that can be had by now. */
export async function importAnyway<Module>(importModule: () => Promise<Module>): Promise<Module> {
  try {
    return await importModule()
  } catch (failure) {
    fetching ??= fetchMissedFiles().finally(() => (fetching = null))
    if (!(await fetching)) throw failure
    return importModule()
  }
}

/** Answers whether there were any, and all have come. */
async function fetchMissedFiles(): Promise<boolean> {
  const [first, ...others] = missedFiles
  if (!first) return false
  try {
    // Where the first can't be had, the server is away.
    await fetchFile(first)
    await Promise.all(others.map(fetchFile))
    return true
  } catch {
    return false
  }
}

async function fetchFile(address: string): Promise<void> {
  await (await fetch(address)).blob()
  missedFiles.delete(address)
}
