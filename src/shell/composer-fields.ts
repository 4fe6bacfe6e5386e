/** What a composer lets the rest of the window do with its text field. */
export type ComposerField = {
  /** False while it takes no text. */
  isEditable(): boolean
  isEmpty?(): boolean
  /** For an editor that keeps the cursor's place itself: the browser would put it before the text. */
  focus?(): void
  /** Puts the cursor behind the text, where it can be seen. */
  focusAtEnd(): void
  /** Adds text where the cursor is, as if it were typed. What is selected stays. */
  type(text: string): void
}

/**
 * Finds what the user types into: the editor, the plain field that stands in for it while a window starts, or what lies over both
 * and takes the text for them.
 */
export const composerFieldSelector = '[data-chat-input="true"] :is([contenteditable="true"], textarea), [data-covers-chat-input]'

const fields = new WeakMap<Element, ComposerField>()

/** `element`: what `composerFieldSelector` finds. */
export function enterComposerField(element: Element, field: ComposerField): void {
  fields.set(element, field)
}

export function focusComposerField(element: HTMLElement | null | undefined): void {
  const field = element && fields.get(element)
  if (field?.focus) field.focus()
  else element?.focus()
}

let judgeGoingOn = () => false

/** Whether the next words go on with a message that the user has left only by the mouse. Nothing that opens then takes the focus. */
export const isMessageGoingOn = () => judgeGoingOn()

/** The keys of the window know. */
export function enterGoingOn(judge: () => boolean): void {
  judgeGoingOn = judge
}

export function findComposerField(element: Element): ComposerField | undefined {
  return fields.get(element)
}
