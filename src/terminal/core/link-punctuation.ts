const openingBrackets: Record<string, string> = { ')': '(', ']': '[', '}': '{', '>': '<' }

/** What ends the sentence or closes the bracket around an address is no part of it. */
export function trimLinkTrailingPunctuation(text: string): string {
  let address = text
  for (;;) {
    const last = address.at(-1) ?? ''
    const rest = address.slice(0, -1)
    const opening = openingBrackets[last]
    const count = (character: string) => rest.split(character).length
    const isPart = opening ? count(opening) > count(last) : !/[.,;:!?*'"`]/.test(last)
    if (isPart) return address
    address = rest
  }
}
