/** Which tab of which panel a view shows. */
export type BrowserTabPlace = {
  directory: string
  tabId: string
  /** Where the tab was when its view was made. */
  initialUrl: string | null
  /** The session whose agent opened it. */
  ownerSessionId: string | null
  visible: boolean
}
