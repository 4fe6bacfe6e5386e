import type { EditorState, Text } from '@codemirror/state'

const texts = new WeakMap<Text, string>()

/**
 * The whole text, which may have megabytes. Handing it on costs nothing, but the first look at any of its characters makes
 * the browser copy them all: what runs with every key asks for its length, or reads a stretch from the editor.
 */
export function textOf({ doc }: EditorState): string {
  return stringOf(doc)
}

/** The editor keeps its lines in a tree, and an edit replaces only the branch that it is in. */
function stringOf(branch: Text): string {
  if (!texts.has(branch)) texts.set(branch, branch.children?.map(stringOf).reduce((one, next) => `${one}\n${next}`) ?? branch.toString())
  return texts.get(branch)!
}
