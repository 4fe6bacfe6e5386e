// Which of a window's browser tabs the agent means.

export type KnownTab = {
  id: string
  directoryKey: string
  /** Null: the user has opened it. */
  ownerSessionId: string | null
  url: string
  title: string
  /** The tab's page is loaded. */
  isLive: boolean
  /** The user is looking at it. */
  isSeen: boolean
  touchedAt: number
}

/** `workedIn`: where the agent did something just now. */
export type TabContext = { sessionId: string | null; directoryKey: string | null; workedIn?: { id: string; directoryKey: string } }

export const isSameTab = (one: { id: string; directoryKey: string }, other: typeof one) =>
  one.id === other.id && one.directoryKey === other.directoryKey

const newest = (tabs: KnownTab[]) =>
  tabs.toSorted((one, other) => Number(other.isLive) - Number(one.isLive) || other.touchedAt - one.touchedAt)[0] ?? null

/**
 * The session's own tab, else the one that the user looks at in the session's folder. Null: neither is there. While the agent is at
 * work it stays where it is: the user may look at other tabs meanwhile.
 */
export function chooseTab(tabs: readonly KnownTab[], { sessionId, directoryKey, workedIn }: TabContext): KnownTab | null {
  const last = workedIn && tabs.find((tab) => isSameTab(tab, workedIn))
  if (last) return last
  const seen = tabs.find(({ isSeen }) => isSeen) ?? null
  if (sessionId === null) return seen ?? newest(tabs.filter((tab) => tab.directoryKey === directoryKey))
  const own = tabs.filter(({ ownerSessionId }) => ownerSessionId === sessionId)
  if (seen && own.includes(seen)) return seen
  const isUsers = seen?.ownerSessionId === null && (directoryKey === null || seen.directoryKey === directoryKey)
  return newest(own) ?? (isUsers ? seen : null)
}

/** What the agent may know of: its own tabs, and those in its folder. */
export function listTabs(tabs: readonly KnownTab[], context: TabContext) {
  const chosen = chooseTab(tabs, context)
  const { sessionId, directoryKey } = context
  const isNear = (tab: KnownTab) =>
    sessionId === null || directoryKey === null || tab.ownerSessionId === sessionId || tab.directoryKey === directoryKey
  return tabs.filter(isNear).map((tab) => ({
    id: tab.id,
    title: tab.title,
    // Pages may write anything into theirs.
    url: tab.url.slice(0, 500),
    owner: tab.ownerSessionId === null ? 'user' : tab.ownerSessionId === sessionId ? 'you' : 'another session',
    active: tab === chosen,
  }))
}

export function sayNoTab(tabs: readonly KnownTab[], context: TabContext): string {
  const lines = listTabs(tabs, context).map(({ id, title, url, owner }) => `- ${id}: ${title || url || 'blank'} (opened by ${owner})`)
  const message =
    "This session has no browser tab of its own, and the user is not looking at a tab of theirs in this session's project. Nothing was " +
    'changed. Open the page with browser.open, or pass tabId to work in a tab the user points you to.'
  return lines.length > 0 ? `${message} Open tabs:\n${lines.join('\n')}` : message
}
