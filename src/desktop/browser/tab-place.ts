/** Which tab of which panel a view shows. */
export type BrowserTabPlace = {
  /** The folder whose panel has the tab. */
  panel: string
  /** Mostly the same. "localhost" is the machine on which its programs run. */
  directory: string
  tabId: string
  /** Where the tab was when its view was made. */
  initialUrl: string | null
  /** The session whose agent opened it. */
  ownerSessionId: string | null
  visible: boolean
}
