/*
 * Sets up vim editing, with ex commands that save and close through the commands of the editor's
 * owner. `Vim` is one registry for all editors, so the ex commands and the user's mappings are
 * registered once, when this module loads, and not per editor. After that a store subscription
 * keeps the mappings up to date.
 */
import type { Extension } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { getCM, Vim, vim } from '@replit/codemirror-vim'
import { translateNow } from '../../../i18n/translate-now'
import { useUIStore } from '../../../shell/ui-store'
import { ownerCommands } from '../owner-commands'
import { parseVimMappings, spellKeys, type VimMapping } from './vim-mappings'

export const vimKeys: Extension = [vim({ status: true }), EditorView.domEventHandlers({ keydown: keepEscape })]

/** Out of the editor it would close what is around it, or stop the agent. */
function keepEscape(event: KeyboardEvent): void {
  // Nothing is returned, so CodeMirror doesn't take the key as handled, and it still works within
  // vim.
  if (event.key === 'Escape') event.stopPropagation()
}

type Editor = { cm6: EditorView }
/** What follows the name of a command. */
type Given = { argString?: string }

async function write({ cm6 }: Editor, { argString = '' }: Given): Promise<boolean> {
  // Nothing or a lone "!" means this file. With a name, as in ":w other", nothing is saved and
  // false keeps ":wq other" from closing.
  if (/^\s*!?\s*$/.test(argString)) return cm6.state.facet(ownerCommands)[0]!.save()
  getCM(cm6)?.openNotification(document.createTextNode(translateNow('codeEditor.vim.writeElsewhere')), { bottom: true })
  return false
}

function quit({ cm6 }: Editor, { argString = '' }: Given = {}): void {
  cm6.state.facet(ownerCommands)[0]!.close({ isTextGivenUp: argString.trim() === '!' })
}

async function writeAndQuit(editor: Editor, given: Given): Promise<void> {
  // `quit` doesn't get the argument: the "!" of ":wq!" must not give up the text.
  if (await write(editor, given)) quit(editor)
}

Vim.defineEx('write', 'w', write)
Vim.defineEx('quit', 'q', quit)
Vim.defineEx('wq', 'wq', writeAndQuit)
Vim.defineEx('xit', 'x', writeAndQuit)

// ---- the user's own mappings, which all editors of the window share

let appliedText: string | undefined
/**
 * Kept in the spelling handed to `Vim`, since `unmap` has to name the same keys.
 */
let appliedMappings: VimMapping[] = []

function applyVimMappings(text: string): void {
  // The store also reports changes that have nothing to do with mappings.
  if (text === appliedText) return
  // Old mappings go first, or a line deleted from the text would stay in force.
  for (const { lhs, context } of appliedMappings) Vim.unmap(lhs, context)
  appliedText = text
  appliedMappings = parseVimMappings(text).mappings.map((mapping) => {
    return { ...mapping, lhs: spellKeys(mapping.lhs), rhs: spellKeys(mapping.rhs) }
  })
  for (const { lhs, rhs, context, recursive } of appliedMappings) {
    if (recursive) Vim.map(lhs, rhs, context)
    else Vim.noremap(lhs, rhs, context)
  }
}

// The subscription tells of later changes only, so the present text is applied here.
applyVimMappings(useUIStore.getState().fileEditorVimMappings)
useUIStore.subscribe(({ fileEditorVimMappings }) => applyVimMappings(fileEditorVimMappings))
