import type { MouseEvent } from 'react'
import { keepWriter } from '../../ui/keep-focus'
import { isTerminalElement } from '../../ui/terminal-element'
import { isTextEntryTarget } from '../../ui/text-entry'

// Whoever answers the agent in the middle of another text writes on there. Who has only read or copied something there means the chat.

let writtenText: Element | null = null

/** In a plain input somebody has only looked for something. Where a placeholder shows, the text was sent. */
export function isHalfWritten(text: Element | null): boolean {
  return text !== null && text === writtenText && !text.matches('input, :placeholder-shown, :has(.cm-placeholder)')
}

/** Through a button that can't be pressed just now the press falls on the row. */
const buttons = 'button, [data-answers]'

/**
 * For `onMouseDown`: the text keeps the focus, also while the answer is on its way or the next request shows. To the message below the
 * request typing leads back by itself, and other keys may be for the next answer.
 */
export function keepHalfWritten(event: MouseEvent): void {
  const { activeElement } = document
  const isBelow = event.currentTarget.parentElement?.contains(activeElement)
  if (!isBelow && isHalfWritten(activeElement) && (event.target as Element).closest(buttons)) keepWriter(event)
}

function noteText(event: Event): void {
  const { activeElement } = document
  // What is written to answer the agent only comes in between.
  if (!isTextEntryTarget(activeElement) || activeElement?.closest('[data-request-dock]')) return
  // Editors take some keys, and what is pasted, before they are any input. A terminal takes all.
  const isTaken = event.type !== 'keydown' || /^(Enter|Backspace|Delete)$/.test((event as KeyboardEvent).key)
  if (isTaken || isTerminalElement(activeElement)) writtenText = activeElement
}

/** What is selected is to be read or copied. In a text area Firefox counts it as no range. */
function notePress(): void {
  if (getSelection()?.toString()) writtenText = null
}

for (const type of ['input', 'paste', 'keydown']) globalThis.window?.addEventListener(type, noteText, { capture: true })
globalThis.window?.addEventListener('pointerdown', notePress, { capture: true })
