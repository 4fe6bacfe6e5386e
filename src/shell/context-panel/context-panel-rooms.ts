// What the context panel asks of rooms above this one. Each of them enters its own answers; until then there are none.

/** Entered by the files room, which alone knows the text in its editors. */
export type ContextFilesRoom = {
  hasUnsavedText(directory: string, path: string): boolean
  /** Saves the texts or lets the user decide. Answers whether the files may close now. */
  settleUnsavedText(directory: string, paths: string[]): Promise<boolean>
  /** The tabs of these files are gone. */
  forgetFiles(directory: string, paths: string[]): void
}

/** Entered by the terminal room: whether a command of the project runs in one of the folder's terminals. */
export type LiveTerminalTest = (directory: string) => boolean

let filesRoom: ContextFilesRoom | null = null
let hasLiveProjectAction: LiveTerminalTest = () => false

export function registerContextFilesRoom(room: ContextFilesRoom): void {
  filesRoom = room
}

export function getContextFilesRoom(): ContextFilesRoom | null {
  return filesRoom
}

export function registerLiveTerminalTest(test: LiveTerminalTest): void {
  hasLiveProjectAction = test
}

export function hasLiveProjectActionTerminal(directory: string): boolean {
  return hasLiveProjectAction(directory)
}
