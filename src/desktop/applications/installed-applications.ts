/*
 * Keeps a shared store of the programs that can be offered and fills it from the desktop shell in
 * two ways: by asking, repeated while the shell has nothing to tell, and by an event in which it
 * reports by itself. Either way the names go through the list of known programs, and hasAnswer
 * ends the asking.
 */
import { z } from 'zod'
import { create } from 'zustand'
import { pause } from '../../lib/pause'
import { getDesktopInstalledApps } from '../../runtime/desktop-applications'
import { type Application, knownNames, listApplications } from './known-applications'

type Installed = { applications: readonly Application[]; isStale: boolean; isSearching: boolean }

export const useInstalledApplications = create<Installed>()(() => ({
  applications: listApplications([]),
  isStale: false,
  isSearching: true,
}))

/** After a start the shell may still be looking for them. */
const pauses = [800, 1_600, 3_200]

/**
 * An unusable icon becomes undefined instead of spoiling the whole list.
 */
const installedList = z.array(z.object({ name: z.string(), iconDataUrl: z.string().optional().catch(undefined) }))

let begun = false
let hasAnswer = false

/** Looks for them until the shell has named some. */
export function findApplications(): void {
  // Later calls add no second listener; they search again only after a search has ended without an
  // answer.
  if (begun) {
    if (!hasAnswer && !useInstalledApplications.getState().isSearching) void search()
    return
  }
  begun = true
  // The shell finds their icons, and what has been installed since, a while after it has answered.
  window.addEventListener('morvalen:installed-apps-updated', (event) => {
    const found = installedList.safeParse((event as CustomEvent<unknown>).detail).data
    if (!found) return
    hasAnswer = true
    useInstalledApplications.setState({ applications: listApplications(found), isStale: false, isSearching: false })
  })
  void search()
}

async function search(): Promise<void> {
  useInstalledApplications.setState({ isSearching: true })
  // At most four questions, with pauses of 800, 1,600 and 3,200 between them; the 0 adds the last
  // question, after which there is nothing to wait for.
  for (const wait of [...pauses, 0]) {
    const { apps, success, hasCache } = await lookAgain()
    // An empty list counts as an answer only if it comes with a cache. The assignment also keeps a
    // true that the event has set in the meantime.
    hasAnswer ||= success && (apps.length > 0 || hasCache)
    if (hasAnswer) break
    await pause(wait)
  }
  useInstalledApplications.setState({ isSearching: false })
}

export async function lookAgain(isForced = false) {
  const answer = await getDesktopInstalledApps(knownNames, isForced)
  if (answer.success) {
    useInstalledApplications.setState({ applications: listApplications(answer.apps), isStale: answer.hasCache && answer.isCacheStale })
  }
  return answer
}
