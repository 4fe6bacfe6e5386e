// What a program could take for a key, above all the sign that ends a paste early.
// oxlint-disable-next-line no-control-regex
const controlCharacters = /[\x00-\x08\x0b\x0c\x0e-\x1f\x7f-\x9f]/g

/** Programs that ask for it see where a paste begins and ends, and run nothing of it by themselves. */
export function encodePaste(text: string, isBracketed: boolean): string {
  const clean = text.replace(controlCharacters, '').replace(/\r?\n/g, '\r')
  if (clean === '') return ''
  return isBracketed ? `\x1b[200~${clean}\x1b[201~` : clean
}
