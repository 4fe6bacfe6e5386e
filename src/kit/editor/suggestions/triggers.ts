import type { ComposerEditorHandle } from '../editor-types'
import { isMentionBoundary } from '../../../lib/prompt/mentions'

export type AutocompleteKind = 'command' | 'skill' | 'snippet' | 'mention'

/** `start` is the place of the mark, `query` what stands between it and the caret. */
export type Trigger = { kind: AutocompleteKind; start: number; query: string }

export const longestQuery = 200

/** Sums, issue numbers, variables of the shell and absolute paths ask for nothing. */
const triggers: Record<string, { kind: AutocompleteKind; query: RegExp }> = {
  '@': { kind: 'mention', query: /^\S*$/ },
  $: { kind: 'skill', query: /^(?![\d_]|[A-Z]{2})[\p{L}\p{N}_-]*$/u },
  '#': { kind: 'snippet', query: /^(?!\d)[\p{L}\p{N}_-]*$/u },
}
const commandQuery = /^[\p{L}\p{N}_:.-]*$/u

/** What is being typed at the caret that there are suggestions for. A command only stands at the very start. */
export function findTrigger(text: string, caret: number): Trigger | null {
  if (text.startsWith('/') && caret > 0 && caret <= longestQuery && commandQuery.test(text.slice(1, caret))) {
    return { kind: 'command', start: 0, query: text.slice(1, caret) }
  }
  for (let start = caret - 1; start >= Math.max(0, caret - longestQuery) && /\S/.test(text.charAt(start)); start -= 1) {
    const trigger = triggers[text.charAt(start)]
    if (!trigger || !isMentionBoundary(text, start)) continue
    const query = text.slice(start + 1, caret)
    if (trigger.query.test(query)) return { kind: trigger.kind, start, query }
  }
  return null
}

/** The same in an editor, of whose text only the stretch before the caret is read. */
export function findTriggerIn(editor: Pick<ComposerEditorHandle, 'getText'> | null, caret: number): Trigger | null {
  // One character more than a trigger can have: it tells whether a mention may begin behind it.
  const from = Math.max(0, caret - longestQuery - 1)
  const trigger = editor && findTrigger(editor.getText(from, caret), caret - from)
  return trigger && { ...trigger, start: from + trigger.start }
}
