import type { ComponentType, ReactNode } from 'react'
import type { SourceControlContext } from '../../contract/source-control'
import { lateEntries } from '../../ui/late-entries'

export type PullLinksProps = {
  /** Of the repository that it was made to. */
  context: SourceControlContext
  number: number
  headSha: string
  /** The folder beside which it shows. */
  directory: string
}

/** Ways from a pull request to views of its changes. The room that draws changes enters them. */
export const pullLinks = lateEntries<ComponentType<PullLinksProps>>()

/** From a comment to the changed file that it is about. `children`: where that is, in words. */
export type PullFileLinkProps = PullLinksProps & { path: string; children: ReactNode }

export const pullFileLinks = lateEntries<ComponentType<PullFileLinkProps>>()
