import type { Extension } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { getCM, Vim, vim } from '@replit/codemirror-vim'
import { translateNow } from '../../../i18n/translate-now'
import { useUIStore } from '../../../shell/ui-store'
import { saveCommand } from '../save-command'
import { parseVimMappings, spellKeys, type VimMapping } from './vim-mappings'

export const vimKeys: Extension = [vim({ status: true }), EditorView.domEventHandlers({ keydown: keepEscape })]

/** Out of the editor it would close what is around it, or stop the agent. */
function keepEscape(event: KeyboardEvent): void {
  if (event.key === 'Escape') event.stopPropagation()
}

Vim.defineEx('write', 'w', (editor: { cm6: EditorView }, { argString = '' }: { argString?: string }) => {
  if (!argString.trim()) return editor.cm6.state.facet(saveCommand).forEach((save) => save())
  getCM(editor.cm6)?.openNotification(document.createTextNode(translateNow('codeEditor.vim.writeElsewhere')), { bottom: true })
})

// ---- the user's own mappings, which all editors of the window share

let appliedText: string | undefined
let appliedMappings: VimMapping[] = []

function applyVimMappings(text: string): void {
  if (text === appliedText) return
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

applyVimMappings(useUIStore.getState().fileEditorVimMappings)
useUIStore.subscribe(({ fileEditorVimMappings }) => applyVimMappings(fileEditorVimMappings))
