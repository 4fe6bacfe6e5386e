// Tells texts apart without keeping them. The seed is new on every page, so nobody can prepare two texts with one digest.

export type TextDigest = { first: number; second: number; length: number }

const [seed = 0, otherSeed = 0] = crypto.getRandomValues(new Int32Array(2))
const emptyDigest: TextDigest = { first: seed, second: otherSeed, length: 0 }

/** The digest of a text that was digested up to here and has grown by `addition`. */
export function extendDigest(digest: TextDigest, addition: string): TextDigest {
  let { first, second } = digest
  for (let index = 0; index < addition.length; index += 1) {
    const unit = addition.charCodeAt(index)
    first = Math.imul(first ^ unit, 0x9e3779b1)
    second = Math.imul(second ^ unit, 0x5f356495)
    // Without it the upper bits would never reach the lower ones.
    first ^= first >>> 15
    second ^= second >>> 13
  }
  return { first, second, length: digest.length + addition.length }
}

export function digestText(text: string): TextDigest {
  return extendDigest(emptyDigest, text)
}

export function digestKey({ first, second, length }: TextDigest): string {
  return `${(first >>> 0).toString(36)}${(second >>> 0).toString(36)}.${length.toString(36)}`
}
