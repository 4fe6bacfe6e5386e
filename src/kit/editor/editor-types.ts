/** `start` is never after `end`. */
export type EditorSelection = { start: number; end: number }

/** The words that the editor recognises. It only shows them; what they become in a message is the sender's business. */
export type ComposerLanguageContext = {
  /** A shell command gets no styling and no chips. */
  inputMode: 'normal' | 'shell'
  /** The files in it that are named go along. */
  folder?: string
  knownAgentNames: ReadonlySet<string>
  /** Paths that were picked from the list or dropped in. */
  confirmedMentions: ReadonlySet<string>
  knownSlashNames: ReadonlySet<string>
  knownSkillNames?: ReadonlySet<string>
  /** Names and aliases, in lower case. */
  knownSnippetTriggers: ReadonlySet<string>
  attachmentFilenames: readonly string[]
  /** Images that are cited already and attached later. */
  pendingAttachmentFilenames?: ReadonlySet<string>
  fileIconVariant?: 'light' | 'dark'
}

export type ComposerEditorChange = {
  value: string
  selection: EditorSelection
  fromPaste: boolean
  insertedText: string
  /** A new `value` property made the change, not the user. */
  fromValueProp: boolean
}

/** `insertText` and `replaceRange` count as typing. */
export type ComposerEditorHandle = {
  focus(options?: FocusOptions): void
  blur(): void
  isFocused(): boolean
  getValue(): string
  /** Does what a new `value` does, for an owner that is not drawn again with every key. */
  setValue(text: string): void
  /** For what runs with every key: it is quick in a text of any length. */
  getText(from: number, to: number): string
  getSelection(): EditorSelection
  setSelection(start: number, end?: number): void
  selectAll(): void
  insertText(text: string, options?: { asPaste?: boolean }): void
  /** Without a selection the caret goes behind the text. */
  replaceRange(from: number, to: number, text: string, selectionStart?: number, selectionEnd?: number): void
  /** In the viewport; null while the position is not drawn. */
  caretCoords(position?: number): { top: number; bottom: number; left: number } | null
  getScrollDOM(): HTMLElement | null
}

/** The editor's own handling goes on unless a handler prevents the event's default. */
export type ComposerEditorHandlers = {
  onChange(change: ComposerEditorChange): void
  /** Only the selection changed. */
  onSelectionChange?(selection: EditorSelection): void
  /** Asked first; true: the key is taken. */
  onKeyDown?(event: KeyboardEvent): boolean | void
  onKeyUp?(event: KeyboardEvent): void
  onFocus?(event: FocusEvent): void
  onBlur?(event: FocusEvent): void
  onPaste?(event: ClipboardEvent): void
  /** False for keyboards whose Shift only says that a sentence begins. */
  preserveDeferredEnterShift?: boolean
}
