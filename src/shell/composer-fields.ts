/** What a composer lets the rest of the window do with its text field. */
export type ComposerField = {
  /** False while it takes no text. */
  isEditable(): boolean
  /** Puts the cursor behind the text, where it can be seen. */
  focusAtEnd(): void
  /** Adds text behind all other, as if it were typed. */
  typeAtEnd(text: string): void
}

const fields = new WeakMap<Element, ComposerField>()

/** `element`: what the user types into, within the composer's `data-chat-input="true"`. */
export function enterComposerField(element: Element, field: ComposerField): void {
  fields.set(element, field)
}

export function findComposerField(element: Element): ComposerField | undefined {
  return fields.get(element)
}
