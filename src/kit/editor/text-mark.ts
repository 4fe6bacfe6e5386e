/** A place in a text that others go on writing. */
export type TextMark = { text: string; at: number }

/**
 * The same place after a change. What is written right there comes behind it. Where a text was sent, thrown away or replaced,
 * it is the end of whatever follows.
 */
export function moveMark({ text: old, at }: TextMark, text: string): TextMark {
  if (text === old) return { text, at }
  const shorter = Math.min(old.length, text.length)
  let start = 0
  while (start < shorter && old[start] === text[start]) start += 1
  let rest = 0
  while (rest < shorter - start && old[old.length - 1 - rest] === text[text.length - 1 - rest]) rest += 1
  // Whoever deletes a single letter is still writing.
  if (start + rest === 0 && old.length > 1) return { text, at: Infinity }
  if (at <= start) return { text, at }
  return { text, at: at >= old.length - rest ? at + text.length - old.length : start }
}
