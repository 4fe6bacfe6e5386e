import type { ComponentType } from 'react'
import type { WalkthroughSource } from '../contract/walkthroughs'
import { ReviewButton } from './agents/review-button'
import { WalkthroughButton } from './walkthrough/walkthrough-button'

/** What the toolbar of the changes shows. */
export type ToolbarPlace = {
  /** Of the panel. */
  directory: string
  /** Whose changes they are. */
  folder: string
  /** The one that is shown where the folder holds several. */
  repository: string
  /** Null for those of the last turn, which git knows nothing of. */
  source: WalkthroughSource | null
  /** The chat’s work is something else: they are in another folder, a single commit, or a pull request that is not checked out there. */
  isElsewhere: boolean
}

/** `hasRoom`: for their names beside the signs. */
export type ToolbarButtonProps = ToolbarPlace & { hasRoom: boolean }

/** At its end: what others can do with these changes. */
export const toolbarButtons: readonly ComponentType<ToolbarButtonProps>[] = [WalkthroughButton, ReviewButton]
