import type { EditorState, Text } from '@codemirror/state'

const texts = new WeakMap<Text, string>()

/**
 * The whole text, which may have megabytes. Handing it on costs nothing, but the first look at any of its characters makes
 * the browser copy them all: what runs with every key asks for its length, or reads a stretch from the editor.
 */
export function textOf({ doc }: EditorState): string {
  return stringOf(doc)
}

/** Tells what an editor was made from: to put a long text together again takes seconds. */
export function rememberText(branch: Text, text: string): void {
  texts.set(branch, text)
  let start = 0
  for (const part of branch.children ?? []) {
    if (part.children) rememberText(part, text.slice(start, start + part.length))
    start += part.length + 1
  }
}

/** The editor keeps its lines in a tree, and an edit replaces only the branch that it is in. */
function stringOf(branch: Text): string {
  if (!texts.has(branch)) {
    // Joined, its lines are one piece. Added to each other, as by `toString`, the browser would have millions of pieces to copy.
    texts.set(branch, branch.children?.map(stringOf).reduce((one, next) => `${one}\n${next}`) ?? branch.toJSON().join('\n'))
  }
  return texts.get(branch)!
}
