/**
 * A text that is no UTF-8, so that it can at least be read. Letters in UTF-8 don't come about by chance: where there are some, only a part
 * of the text is damaged. And control characters are in no text. All else is taken for what Windows wrote in the West before.
 */
export function decodeDamaged(bytes: ArrayBuffer | Uint8Array): string {
  const text = new TextDecoder('utf-8', { ignoreBOM: true }).decode(bytes)
  if (/[^\0-\x7f\uFFFD]|(?![\t\n\f\r])\p{Cc}/u.test(text)) return text
  // Node.js leaves out what differs from ISO 8859-1.
  return new TextDecoder('windows-1252')
    .decode(bytes)
    .replaceAll(/[\x80-\x9f]/g, (letter) => windowsLetters.charAt(letter.charCodeAt(0) - 0x80))
}

/** From 0x80 on. Five of them mean nothing. */
const windowsLetters = '€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ'
