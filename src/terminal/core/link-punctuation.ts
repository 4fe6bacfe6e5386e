import { endAddress } from '../../lib/end-address'

const openingBrackets: Record<string, string> = { ')': '(', ']': '[', '}': '{', '>': '<' }

/** What ends the sentence or closes the bracket around an address is no part of it. */
export function trimLinkTrailingPunctuation(text: string): string {
  /** By closing bracket: how many of them close nothing within the address. Counted once, as there may be thousands. */
  const unopened: Record<string, number> = {}
  const count = (character: string) => text.split(character).length
  let end = text.length
  for (; end > 0; end -= 1) {
    const last = text[end - 1]!
    const opening = openingBrackets[last]
    if (!opening && !/[.,;:!?*'"`]/.test(last)) break
    if (!opening) continue
    unopened[last] ??= count(last) - count(opening)
    if (unopened[last] <= 0) break
    unopened[last] -= 1
  }
  return text.slice(0, end)
}

/** `reach`: where the text ended or had a sign that no address has. */
type FoundAddress = { address: string; index: number; reach: number }

/** `pattern`: finds all up to the next blank, where another address may follow the first. */
export function findAddresses(text: string, pattern: RegExp): FoundAddress[] {
  const search = new RegExp(pattern)
  const found: FoundAddress[] = []
  for (let match = search.exec(text); match; match = search.exec(text)) {
    const { 0: whole, index } = match
    const address = endAddress(whole)
    found.push({ address: trimLinkTrailingPunctuation(address), index, reach: index + whole.length })
    search.lastIndex = index + address.length
  }
  return found
}
