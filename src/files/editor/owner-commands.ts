import { Facet } from '@codemirror/state'

export type OwnerCommands = {
  /** Answers whether the text is saved now. */
  save(): Promise<boolean>
  close(options: { isTextGivenUp: boolean }): void
}

/** What the keys of an editor ask its owner for. */
export const ownerCommands = Facet.define<OwnerCommands>()
