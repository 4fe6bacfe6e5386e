/** Joiners and the choice of a picture's style: many languages and emoji are written with them, and none turns or hides a text. */
const harmless = '\u200c\u200d\ufe0e\ufe0f'

const hidden = new RegExp(`(?![\\t\\n${harmless}])[\\p{Cc}\\p{Bidi_Control}\\p{Default_Ignorable_Code_Point}\\p{Zl}\\p{Zp}]`, 'gu')

const writeOut = (character: string) => `<U+${character.codePointAt(0)!.toString(16).toUpperCase().padStart(4, '0')}>`

/** Characters that would make a command read otherwise than it runs are written out. */
export function revealHiddenCharacters(text: string): string {
  return text.replace(hidden, writeOut)
}

/** The same for the name of a file, in which a line break, a tab or many blanks would look like the end of it. */
export function revealInName(name: string): string {
  return revealHiddenCharacters(name)
    .replace(/[\t\n]/g, writeOut)
    .replace(/[\p{Zs}\u2800]{3,}/gu, (blanks) => `${writeOut(blanks)}×${blanks.length}`)
}

/** Nobody sees these letters, but models read them. Only the flags of some regions are made with them. */
const unseenLetters = /(\u{1f3f4}[\u{e0030}-\u{e007a}]{3,6}\u{e007f})|[\u{e0000}-\u{e007f}]/gu

/** For what a person says to an agent: what they have copied from a page may hold orders of its author. */
export function dropUnseenLetters(text: string): string {
  return text.replace(unseenLetters, '$1')
}
