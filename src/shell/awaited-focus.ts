import { useEffect, useEffectEvent } from 'react'
import { create } from 'zustand'
import { keepKeysAhead } from '../ui/keys-ahead'
import { isTextEntryTarget } from '../ui/text-entry'
import { isWritingToAgent, wasInFile } from './composer-fields'
import type { ContextSurfaceMode } from './context-panel/context-surfaces'

// Whoever opens a panel by key, or a terminal, file or notes at all, wants to go on in it, and it may still have to be fetched. None takes
// the focus unasked: a terminal that did would run, as a command, the message that somebody is typing.

/**
 * A panel; in that of the files the one that it is about to show, or its search; in that of notes the text of a note or plan; in that
 * of git the message of a commit. In the settings the text of a skill's new file.
 */
export type FocusPlace = ContextSurfaceMode | 'open-file' | 'file-search' | 'open-note' | 'commit-message' | 'skill-file'

const placesToWrite: ReadonlySet<FocusPlace> = new Set<FocusPlace>([
  'terminal',
  'notes',
  'browser',
  'open-file',
  'file-search',
  'open-note',
  'skill-file',
])

/** `isHeld`: what shows of the place now belongs to another folder, and must not take the focus. */
export const useAwaitedFocus = create<{ place: FocusPlace | null; isHeld: boolean }>()(() => ({ place: null, isHeld: false }))

/** In milliseconds. Whoever waited longer has turned to something else. */
const longestWait = 5_000
/** Where people write at once: what they type on must not end as a message to the agent. What can't come says so before. */
const longestWaitToWrite = 60_000

let stopWaiting = () => {}

/** Where people write at once, keys are kept for them. Escape before them or a press on the page calls that off. */
export function askForFocus(place: FocusPlace, { isHeld = false } = {}): void {
  stopWaiting()
  const isToWrite = placesToWrite.has(place)
  const patience = setTimeout(() => settleFocus(place), isToWrite ? longestWaitToWrite : longestWait)
  const giveUp = () => settleFocus(place)
  const letKeysGo = isToWrite ? keepKeysAhead(giveUp, { isToWrite }) : whenSomebodyWrites(giveUp)
  stopWaiting = () => {
    clearTimeout(patience)
    letKeysGo()
  }
  useAwaitedFocus.setState({ place, isHeld })
}

/** In the middle of a message the focus would take its next words along, and a space would press what it arrives at. */
function whenSomebodyWrites(giveUp: () => void): () => void {
  const listen = ({ target }: Event) => isTextEntryTarget(target) && giveUp()
  window.addEventListener('input', listen)
  return () => window.removeEventListener('input', listen)
}

/**
 * What a press opens. Most panels are looked at first, and in the middle of a message to the agent also notes and the chat at the side.
 * Whoever goes from one file to the next, or does something else in between, goes on writing. `isMoved`: it may only make
 * room for that message, and leaves it the keys.
 */
export function askForFocusAfterPress(mode: ContextSurfaceMode | undefined, isMoved = false): void {
  if (isMoved && isWritingToAgent()) return
  const isToWrite = mode === 'file' ? wasInFile() : mode === 'notes' || mode === 'chat' ? !isWritingToAgent() : false
  if (mode === 'terminal' || mode === 'browser' || (mode && isToWrite)) askForFocus(mode)
}

export const isFocusAwaited = (place: FocusPlace) => useAwaitedFocus.getState().place === place

/** The place has taken the focus, or won't come. */
export function settleFocus(place: FocusPlace): void {
  if (!isFocusAwaited(place)) return
  stopWaiting()
  useAwaitedFocus.setState({ place: null })
}

/** For the views of a panel: `take` is called when the panel is awaited and `canTake` says that the focus has a place in it. */
export function useFocusWhenAsked(mode: FocusPlace, canTake: boolean, take: () => void): void {
  const isWanted = useAwaitedFocus(({ place, isHeld }) => place === mode && !isHeld)
  const takeNow = useEffectEvent(take)
  useEffect(() => {
    if (!isWanted || !canTake || !isFocusAwaited(mode)) return
    takeNow()
    settleFocus(mode)
  }, [isWanted, canTake, mode])
}
