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

/** Where the user wrote last. The keys of the window know. */
type LastWords = { isGoingOn(): boolean; isWritingToAgent(): boolean; wasInFile(): boolean }

let lastWords: LastWords = { isGoingOn: () => false, isWritingToAgent: () => false, wasInFile: () => false }

export function enterLastWords(words: LastWords): void {
  lastWords = words
}

/** Whether the next words go on with a text that the user has left only by the mouse. Nothing that opens then takes the focus. */
export const isMessageGoingOn = () => lastWords.isGoingOn()

/** Whether that is a message to the agent. */
export const isWritingToAgent = () => lastWords.isWritingToAgent()

/** Whether they have been in the text of a file since they last turned to the agent. */
export const wasInFile = () => lastWords.wasInFile()

export function findComposerField(element: Element): ComposerField | undefined {
  return fields.get(element)
}
