/** Signs that addresses have only in their encoded form, and words that follow a port or the end of a name at once. */
const behindAddress =
  /[“”„«»…—\u3001-\u3003\u3008-\u301f\uff01\uff08\uff09\uff0c\uff1a\uff1b\uff1f]|[‘’](?!\p{L})|(?<=^[^/]*\/\/[^/?#]*(?::\d+|\.[a-z]{2,}))\p{Lo}[^./?#]*$/u

/** An address without the text that goes on behind it without a blank: "https://x.test/a。然后", "http://localhost:3000에서". */
export function endAddress(text: string): string {
  const end = text.search(behindAddress)
  return end > 0 ? text.slice(0, end) : text
}
