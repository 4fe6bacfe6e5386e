import { composerFieldSelector, findComposerField, focusComposerField, type ComposerField } from '../../shell/composer-fields'
import { writesCharacter } from '../../shell/shortcuts/character-key'
import { matchesShortcut } from '../../shell/shortcuts/matching'
import { isOnScrollbar } from '../../ui/keep-focus'
import { modifierKeys } from '../../ui/keys-ahead'
import { openLayers } from '../../ui/open-layers'
import { createPasteEvent } from '../../ui/paste-event'
import { isTerminalElement } from '../../ui/terminal-element'
import { isTextEntryTarget } from '../../ui/text-entry'
import { closest, isInTerminal } from './places'

// Whoever starts to type means the message, wherever the focus is. So what is typed or pasted while nothing takes text goes
// to the composer: to that of the chat the user last touched, if it stays beside the main one, else to the main one. Whoever
// chooses the tab of a chat has turned to that. Whoever was writing something else, such as the message of a commit, goes on with that.

const pinnedColumn = '[data-chat-column="pinned"]'

/** Elements that have a use for letters. What is typed for a file that shows only its preview, or for a note, must not be sent to the agent. */
const takesLetters =
  'select, [role="listbox"], [role="menu"], [role="menubar"], [role="tree"], [role="grid"], [role="treegrid"], [data-open-file], [data-notes-panel], [data-address-field], [data-takes-letters]'

const panel = '[data-context-zone]'

/** The tabs and rows of sessions, which open in the main column. The one that is there already doesn't take the focus. */
const mainSessions = '.session-tab-slot, [data-session-row]'

/** Whoever works in these comes back to them. */
const keepsFocus = `[role="dialog"], ${panel}`

/** What the agent asks. It looks like a dialog, and yet the chat around it goes on. */
const requests = '[data-request-dock]'

/** Whoever presses there, as to send a few comments without a word of their own, has turned to the message. */
const messageButtons = '[data-chat-input-footer]'
/** Also above its text. */
const messageMenus = `section:has(${messageButtons}) [aria-haspopup]`

const notesPanel = '[data-notes-panel]'
const comment = '[data-comment-input]'
const fileText = '[data-open-file] :is(textarea, [contenteditable="true"])'

/** Enter opens one there, and in some letters lead to names, or begin a comment. */
const rows = '[role="tree"], diffs-container, [data-row-main], [data-move-file]'

/** By these somebody leaves a field themselves, as by a shortcut. */
const leavingKeys = new Set(['Tab', 'Enter', 'Escape'])

/** With Control, Command or Alt they edit and save: whoever writes goes on. */
const editingKeys = /^([acsvxyz]|Arrow\w+|Backspace|Delete|Home|End)$/i

/** The main message is none: typing goes there anyway. Nor is a field that only has a text copied out of it. */
function isOwnField(target: EventTarget | null): target is Element {
  if (!(target instanceof Element) || !isTextEntryTarget(target) || target.matches(':read-only')) return false
  return closest(target, '[data-chat-input="true"]') === null || closest(target, pinnedColumn) !== null
}

type Composer = { element: HTMLElement; field: ComposerField }

export function createChatInputRedirect() {
  let lastColumn: Element | null = null
  /** The panel that was touched since, outside of the chats in it. */
  let lastPanel: Element | null = null
  let wasInNotes = false
  /** What the user writes into, as long as they have not left it themselves. */
  let ownField: Element | null = null
  /** The message that the last key was for, or that has got the focus since, unless a key has sent or left it. */
  let written: Element | null = null
  /** They have written in another field since. On rows they may look for a name by now. */
  let isElsewhere = false
  /** The last texts there, such as a comment or the message of a commit, newest first, without those that a key has left. */
  let otherTexts: HTMLElement[] = []
  /** Keys have led away from them since the last press. */
  let isWalking = false
  /** They have been in the text of a file since they last turned to a message. */
  let wasInFile = false
  /** By the mouse, last. */
  let pressed: EventTarget | null = null
  /** The last key or press was in one. */
  let wasInComment = false

  /** It was taken away while somebody wrote. What they type next belongs nowhere. */
  const isFieldLost = () => ownField !== null && (ownField.getClientRects().length === 0 || ownField.closest('[inert]') !== null)

  /** What had the focus there may be gone, such as the card of a note that was opened. What is typed next is still no message. */
  function isForNotes(): boolean {
    if (!wasInNotes || document.activeElement !== document.body) return false
    return [...document.querySelectorAll(notesPanel)].some((panel) => !panel.closest('[inert]'))
  }

  /** The newest of them that is half written and in sight. After a look at another panel it is drawn anew, with the same words. */
  function findOtherText(): Composer | null {
    if (!isElsewhere) return null
    otherTexts = otherTexts.map((old) => (old.isConnected ? old : (listTexts().find((text) => wordsOf(text) === wordsOf(old)) ?? old)))
    const inSight = otherTexts.find((text) => wordsOf(text) && text.checkVisibility({ visibilityProperty: true }))
    return inSight ? readComposer(inSight) : null
  }

  const isLookingElsewhere = () => isElsewhere && findOtherText() === null

  function findComposer(): Composer | null {
    const other = isFieldLost() ? null : findOtherText()
    if (other || isForNotes() || isFieldLost()) return other
    const touched = [lastPanel, lastColumn].flatMap((place) => (place?.isConnected ? listComposerTexts(place) : []))
    const main = listComposerTexts(document).filter((element) => !element.closest(pinnedColumn))
    return [...touched, ...main].map(readComposer).find((composer) => composer !== null) ?? null
  }

  /** Whoever has only pressed with the mouse since writes on, whatever got the focus. */
  const isHalfWritten = ({ element, field }: Composer) =>
    (element === written || (otherTexts.includes(element) && !isWalking)) && !field.isEmpty?.()

  function isGoingOn(): boolean {
    const composer = isLookingElsewhere() ? null : findComposer()
    return composer !== null && isHalfWritten(composer)
  }

  /** Rows and marked words have a use for letters, too, and give way only to a half-written text. */
  function findComposerFor(event: Event): Composer | null {
    const isTaken = takesText(event)
    const composer = isTaken && (!isOnRowOrWords(event) || isLookingElsewhere()) ? null : findComposer()
    return composer && isTaken && !isHalfWritten(composer) ? null : composer
  }

  /** Whoever goes on writes where the cursor is. */
  function enter(composer: Composer): void {
    if (isHalfWritten(composer)) focusComposerField(composer.element)
    else composer.field.focusAtEnd()
  }

  function write(event: KeyboardEvent, composer: Composer): void {
    event.preventDefault()
    enter(composer)
    composer.field.type(event.key)
  }

  return {
    /** For presses of the pointer and arriving focus. */
    rememberPlace(event: Event): void {
      const { type, target } = event
      const pressedMessage = closest(target, composerFieldSelector)
      // What ends a comment gives the focus to the message. Whoever writes nothing there has not turned to it.
      const isGiven = type === 'focusin' && pressedMessage !== null && wasInComment
      if (isGiven || isOnScrollbar(event)) return
      if (type === 'pointerdown') [pressed, isWalking, wasInComment] = [target, false, closest(target, comment) !== null]
      // Other fields also get the focus by themselves, as that of a terminal that somebody only looks at.
      // Some keys lead out of a message, and others only into its next line, or to another agent: then the cursor is still there.
      const left = type === 'pointerdown' ? closest(document.activeElement, composerFieldSelector) : null
      const message = pressedMessage ?? (left && readText(left)?.isEmpty?.() ? null : left)
      if (message) [written, isElsewhere, wasInFile] = [message, false, false]
      else if (closest(target, fileText) && !closest(target, comment)) wasInFile = true
      else if (closest(target, messageButtons)) wasInFile = false
      // The search of a list gets the focus back for a moment when something is chosen by the mouse.
      const isSearch = type === 'focusin' && closest(target, '[role="combobox"]') !== null
      if (isOwnField(target) && !isSearch) ownField = target
      // Whoever took the field away may have sent the focus anywhere.
      else if (type === 'pointerdown' || isTextEntryTarget(target) || !isFieldLost()) ownField = null
      const column = closest(target, '[data-chat-column]')
      // The focus also comes to them by itself, as after a look at their menu.
      const isChosen = closest(target, mainSessions) !== null && (type === 'pointerdown' ? isOpening(event as PointerEvent) : isWalking)
      if (column || isChosen) {
        ;[lastPanel, lastColumn] = [null, column]
        // From one message they turn to the other. Whoever only answers the agent writes on.
        if (!column?.contains(otherTexts[0] ?? null) && !closest(target, requests)) otherTexts = []
        if (written && !column?.contains(written)) written = findComposer()?.element ?? written
      } else lastPanel = closest(target, panel) ?? lastPanel
      // The menus of notes lie elsewhere on the page.
      if (!closest(target, '[role="menu"]')) wasInNotes = closest(target, notesPanel) !== null
    },

    /** For steps through the browser's history, by which somebody leaves a field as by a press. */
    leaveField(): void {
      ownField = null
    },

    noteKey(event: KeyboardEvent): void {
      const { key, target, ctrlKey, metaKey, altKey } = event
      if (modifierKeys.has(key)) return
      wasInComment = closest(target, comment) !== null
      // A terminal gets them like letters. Whoever ends a line that came too late for their field goes on with the next one.
      const isWritten = isInTerminal(event) || (key === 'Enter' && isFieldLost())
      // What is pasted once the field is gone was meant for it, too.
      const isCommand = ctrlKey || metaKey
      const isShortcut = (isCommand || altKey) && ((isCommand && altKey) || !editingKeys.test(key))
      if ((leavingKeys.has(key) && !isWritten) || (isShortcut && !isFieldLost())) ownField = null
      else if (isOwnField(target)) ownField = target
      const message = closest(target, composerFieldSelector)
      const isInField = !message && isTextEntryTarget(target)
      // What is pressed in a menu or dialog that the mouse has opened says nothing of the message. Nor does what is written in another
      // field, or closes it. Characters that no field gets may be for the message.
      const isInLayer = closest(target, openLayers) !== null && closest(target, requests) === null
      if (message) [isElsewhere, wasInFile] = [false, false]
      else isElsewhere ||= isInField && !isInLayer
      // Whoever looks for something in between goes on afterwards. A note is kept as it is.
      const isSearching = target instanceof HTMLInputElement
      const isLeft = key === 'Escape' || key === 'Tab' || closest(target, notesPanel) !== null
      if (isInField && !isInLayer && !isSearching) {
        const text = target as HTMLElement
        const others = otherTexts.filter((other) => other !== text && (other.isConnected || wordsOf(other) !== wordsOf(text)))
        otherTexts = isLeft || !readText(text) ? others : [text, ...others].slice(0, 4)
      }
      const isWriting = ([...key].length === 1 && !isShortcut) || key === 'Backspace' || (isInField && key === 'Enter')
      if (isInLayer || (!message && (isWriting || key === 'Escape'))) return
      written = leavingKeys.has(key) || isShortcut ? null : message
      // Whoever walks on by keys presses what they have come to.
      if (!isShortcut && !key.startsWith('Page')) isWalking = !message && (!isInField || key === 'Tab')
    },

    /** Answers whether a composer took the key, which nothing else has used. No message begins with a space. */
    redirectKey(event: KeyboardEvent): boolean {
      // Browsers mark the message also from elsewhere, but what is typed next takes the place of its words only where it has the focus.
      const left = matchesShortcut(event, 'mod+a') ? findComposerFor(event)?.element : null
      if (left?.contains(getSelection()!.anchorNode)) focusComposerField(left)
      const composer = writesCharacter(event) && event.key !== ' ' ? findComposerFor(event) : null
      if (composer) write(event, composer)
      return composer !== null
    },

    /**
     * The same on the way to what has the focus, for keys that have a use there but mean the half-written message. Enter on a row, or on
     * what the mouse has pressed, is for that or to send the message: it does neither, and the cursor shows what the next one is for.
     */
    goOn(event: KeyboardEvent): boolean {
      const isOnRow = isOnRowOrWords(event)
      // What the mouse has ticked is answered. A box that got the focus by itself, as that of the next question, may wait for this key.
      const choice = closest(event.target, `${requests} input`)
      const isChoosing = choice !== null && choice.closest('label') !== closest(pressed, 'label')
      // With Alt it may be a shortcut, which comes first.
      const isWriting = writesCharacter(event) && !event.altKey && (isOnRow || (event.key === ' ' && !isChoosing))
      const isCorrecting = event.key === 'Backspace' && !event.altKey && !event.metaKey
      // A row of the list that this button has opened is gone by then.
      const isOfList = !isWalking && closest(event.target, messageMenus) !== null && (pressed as Node | null)?.isConnected === false
      const isPressed =
        closest(event.target, `${requests}, [data-covers-chat-input]`) === null &&
        (isOfList || (event.target as Node).contains(pressed as Node | null))
      const isSending = event.key === 'Enter' && !event.altKey && (isOnRow || isPressed)
      const isMeant = isWriting || isCorrecting || isSending
      const isForOther = (isOnRow || !isWriting) && isLookingElsewhere()
      const composer = isMeant && !isForOther ? findComposerFor(event) : null
      if (!composer || !isHalfWritten(composer)) return false
      if (isWriting) write(event, composer)
      else focusComposerField(composer.element)
      if (event.key === 'Enter') event.preventDefault()
      return true
    },

    /** The composer is asked first: it knows what to do with pictures and files. */
    redirectPaste(event: ClipboardEvent): boolean {
      const { clipboardData } = event
      // Only messages take pictures.
      if (!clipboardData?.types.includes('text/plain')) otherTexts = []
      // An editor that has taken it already has called off the default.
      const composer = clipboardData && !event.defaultPrevented ? findComposerFor(event) : null
      if (!clipboardData || !composer) return false
      event.preventDefault()
      enter(composer)
      const isTaken = !composer.element.dispatchEvent(createPasteEvent(clipboardData))
      const text = clipboardData.getData('text/plain')
      if (!isTaken && text) composer.field.type(text)
      return true
    },

    isGoingOn,
    isWritingToAgent: () => !isElsewhere && isGoingOn(),
    wasInFile: () => wasInFile,

    refocusAfterWindowFocus(): void {
      const { activeElement } = document
      if (isTextEntryTarget(activeElement) || closest(activeElement, keepsFocus)) return
      if (activeElement?.matches(':focus-visible')) return
      const composer = findComposer()
      if (composer) enter(composer)
    },
  }
}

/** Words that are marked get a comment by what is typed next. */
function isOnRowOrWords({ target }: Event): boolean {
  const selection = getSelection()
  const isOnWords = selection?.isCollapsed === false && (target as Node).contains(selection.anchorNode)
  return isOnWords || closest(target, rows) !== null
}

/** Other presses on a session ask for its menu, mark it, or do something else with it. */
function isOpening({ button, ctrlKey, target }: PointerEvent): boolean {
  return button === 0 && !ctrlKey && closest(target, 'button') === null
}

function listTexts(): HTMLElement[] {
  return [...document.querySelectorAll<HTMLElement>('textarea, [contenteditable="true"]')].filter((text) => readText(text))
}

function listComposerTexts(place: ParentNode): HTMLElement[] {
  return [...place.querySelectorAll<HTMLElement>(composerFieldSelector)]
}

/** Editors enter what they can do, and text areas are all alike. */
function readText(element: EventTarget | null): ComposerField | undefined {
  if (!(element instanceof HTMLElement) || isTerminalElement(element)) return undefined
  const entered = findComposerField(element)
  if (entered || !(element instanceof HTMLTextAreaElement)) return entered
  return {
    isEditable: () => element.matches(':enabled:read-write'),
    isEmpty: () => element.value === '',
    focusAtEnd: () => element.focus(),
    type: (text) => document.execCommand('insertText', false, text),
  }
}

function wordsOf(element: HTMLElement): string | null {
  return element instanceof HTMLTextAreaElement ? element.value : element.textContent
}

function readComposer(element: HTMLElement): Composer | null {
  const field = readText(element)
  // Below a page that covers the chat nobody sees what is typed.
  return field?.isEditable() && !element.closest('[inert]') ? { element, field } : null
}

function takesText(event: Event): boolean {
  return isTextEntryTarget(event.target) || isInTerminal(event) || closest(event.target, takesLetters) !== null
}
