import type { ReactNode } from 'react'
import type { MessageRecord } from '../../runtime/opencode/records'
import type { IconName } from '../../ui/icons/icon'
import { lateEntries, type LateEntry } from '../../ui/late-entries'

/** Something that can be done with a message. */
export type MessageAction = {
  id: string
  label: string
  /** Where the label alone says too little. */
  ariaLabel?: string
  /** What the action will do, below the label in its tooltip. */
  hint?: string
  icon: IconName
  /** A picture in its place, in menus. */
  iconSrc?: string
  /** "copy" answers whether it has copied. */
  onSelect(): unknown
  disabled?: boolean
  /** It has been chosen and isn't done yet. */
  isBusy?: boolean
  /** For an action that switches something. */
  pressed?: boolean
  /** The action has a button of its own where there is a pointer; the others are in a menu. */
  onPointerRow?: boolean
}

/** A hook. `text` is what the message says, without what belongs to tools. Null: nothing can be done with this message. */
export type UseMessageAction = (message: MessageRecord, text: string) => MessageAction | null

/** What other rooms offer for answers and prompts. */
export const messageActions = lateEntries<UseMessageAction>()

type EnteredActionsProps = { message: MessageRecord; text: string; children(actions: readonly MessageAction[]): ReactNode }

/** Asks the other rooms what they offer for a message. */
export function EnteredActions(props: EnteredActionsProps) {
  const entries = messageActions.useEntries()
  // With other entries it is another component: one may never call other hooks than before.
  return <AskedActions key={entries.map(({ id }) => id).join()} entries={entries} {...props} />
}

type AskedActionsProps = EnteredActionsProps & { entries: readonly LateEntry<UseMessageAction>[] }

function AskedActions({ entries, message, text, children }: AskedActionsProps) {
  // oxlint-disable-next-line react/rules-of-hooks
  return children(entries.flatMap(({ part: useAction }) => useAction(message, text) ?? []))
}
