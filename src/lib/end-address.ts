/** Addresses have these signs only in their encoded form. A letter before the next address is a word like "and". */
const signBehind = /[“”„«»…—\u3001-\u3003\u3008-\u301f\uff01\uff08\uff09\uff0c\uff1a\uff1b\uff1f]|[‘’](?!\p{L})|\p{Lo}(?=https?:\/\/)/u
/** No port goes on so, and no name of a host ends so. */
const hostBeforeWords = /^(?:\w+:\/\/)?[^/?#]*?(?::\d+(?=\p{Lo})|\.[a-z]{2,}(?=\p{Lo}[^./?#]*$))/u

/** An address without the text that goes on behind it without a blank: "https://x.test/a。然后", "http://localhost:3000에서". */
export function endAddress(text: string): string {
  const end = text.search(signBehind)
  const address = end > 0 ? text.slice(0, end) : text
  return hostBeforeWords.exec(address)?.[0] ?? address
}
