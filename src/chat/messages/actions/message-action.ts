import type { IconName } from '../../../ui/icons/icon'

/** Something that can be done with a message. */
export type MessageAction = {
  id: string
  label: string
  /** Where the label alone says too little. */
  ariaLabel?: string
  /** In its tooltip, below the label: what it will do. */
  hint?: string
  icon: IconName
  /** "copy" answers whether it has copied. */
  onSelect(): unknown
  disabled?: boolean
  /** For an action that switches something. */
  pressed?: boolean
  /** It has a button of its own where there is a pointer; the others are in a menu. */
  onPointerRow?: boolean
}
