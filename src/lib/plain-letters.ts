import { foldText } from './fold-text'

/** Letters of their own, which have no accent to leave out, as people write them on other keyboards. */
const spelled: Record<string, string> = { ø: 'o', æ: 'ae', œ: 'oe', đ: 'd', ð: 'd', þ: 'th' }

/** Small letters without accents, for what becomes the name of a branch or folder. Other scripts stay as they are. */
export function toPlainLetters(text: string): string {
  return foldText(text.normalize('NFKC')).replace(/[øæœđðþ]/g, (letter) => spelled[letter]!)
}
