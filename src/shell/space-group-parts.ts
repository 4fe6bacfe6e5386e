import type { ComponentType } from 'react'
import { lateEntries } from '../ui/late-entries'

export type SpaceGroupPart = {
  /** Beside the name. */
  State: ComponentType<{ spaceId: string }>
  /** Buttons that show while the header is pointed at. */
  Actions: ComponentType<{ spaceId: string; onMenuChange(isOpen: boolean): void }>
}

/** What the list of sessions shows of an isolated space beside its name. */
export const spaceGroupParts = lateEntries<SpaceGroupPart>()
