// Voices with a list of words leave out what isn't in it. So numbers become words, and unknown words what they are made of.

const small = [
  'zero',
  'one',
  'two',
  'three',
  'four',
  'five',
  'six',
  'seven',
  'eight',
  'nine',
  'ten',
  'eleven',
  'twelve',
  'thirteen',
  'fourteen',
  'fifteen',
  'sixteen',
  'seventeen',
  'eighteen',
  'nineteen',
]
/**
 * The first two stay empty, because sayAmount takes amounts below twenty from `small`.
 */
const tens = ['', '', 'twenty', 'thirty', 'forty', 'fifty', 'sixty', 'seventy', 'eighty', 'ninety']
/**
 * Largest first: sayAmount takes the first one that fits.
 */
const scales: [size: number, name: string][] = [
  [1e9, 'billion'],
  [1e6, 'million'],
  [1e3, 'thousand'],
  [100, 'hundred'],
]
const signs: Record<string, string> = {
  '%': ' percent ',
  '+': ' plus ',
  '=': ' equals ',
  '@': ' at ',
  '°': ' degrees ',
  $: ' dollars ',
  '€': ' euros ',
  '&': ' and ',
}
const letters: Record<string, string> = {
  a: 'ay',
  b: 'bee',
  c: 'see',
  d: 'dee',
  e: 'ee',
  f: 'eff',
  g: 'gee',
  h: 'aitch',
  i: 'eye',
  j: 'jay',
  k: 'kay',
  l: 'ell',
  m: 'em',
  n: 'en',
  o: 'oh',
  p: 'pee',
  q: 'cue',
  r: 'are',
  s: 'ess',
  t: 'tee',
  u: 'you',
  v: 'vee',
  w: 'double you',
  x: 'ex',
  y: 'why',
  z: 'zee',
}

/** English. `lexicon`: the words that the voice knows, in small letters. */
export function makeSayable(text: string, lexicon: ReadonlySet<string>): string {
  // The order matters. Apostrophes are made straight before words are matched, and commas between
  // thousands go before numbers are read, so "12,345" is one number. Words come after signs and
  // numbers, so what those became is looked up as well.
  return (
    text
      .replaceAll('’', "'")
      .replace(/[%+=@°$€&]/g, (sign) => signs[sign]!)
      .replace(/(?<=\d),(?=\d{3}\b)/g, '')
      .replace(/\d+(?:\.\d+)*/g, (number) => ` ${sayNumber(number)} `)
      // "main.ts", where no sentence ends.
      .replace(/(?<=\p{L})\.(?=\p{L})/gu, ' dot ')
      .replace(/[\p{L}']+/gu, (word) => sayWord(word, lexicon))
      .replace(/\s+/g, ' ')
      .replace(/ (?=[.,:;!?])/g, '')
      .trim()
  )
}

function sayNumber(number: string): string {
  const [whole = '', ...parts] = number.split('.')
  const digits = (text: string) => [...text].map((digit) => small[Number(digit)]).join(' ')
  // Long ones are no amounts, and what begins with a zero is a code.
  const first = whole.length > 12 || /^0\d/.test(whole) ? digits(whole) : sayAmount(Number(whole))
  // After a point digits are read singly: "1.25" becomes "one point two five".
  return [first, ...parts.map(digits)].join(' point ')
}

function sayAmount(amount: number): string {
  if (amount < 20) return small[amount]!
  if (amount < 100) return `${tens[Math.floor(amount / 10)]} ${amount % 10 ? small[amount % 10] : ''}`.trim()
  // Amounts here are at least 100, so a scale is found. 12345 gives 12 thousand and a rest of 345,
  // and both are said the same way.
  const [size, name] = scales.find(([least]) => amount >= least)!
  const rest = amount % size
  return `${sayAmount(Math.floor(amount / size))} ${name} ${rest ? sayAmount(rest) : ''}`.trim()
}

function sayWord(word: string, lexicon: ReadonlySet<string>): string {
  const known = word.toLowerCase()
  if (lexicon.has(known)) return word
  // "TypeScript" splits before the "S", and "it's" at its apostrophe, which is dropped. Whole
  // words were looked up before, so a known "don't" stays as it is.
  const parts = word.split(/(?<=\p{Ll})(?=\p{Lu})|'/u)
  if (parts.length > 1) return parts.map((part) => sayWord(part, lexicon)).join(' ')
  // "middleware"
  for (let end = known.length - 3; end >= 3; end -= 1) {
    // Both halves have at least three letters, and the longest first half is tried first:
    // "middlew" and "are", then "middle" and "ware".
    const [first, second] = [known.slice(0, end), known.slice(end)]
    if (lexicon.has(first) && lexicon.has(second)) return `${first} ${second}`
  }
  // Last resort: spelled by letter names. A letter that is neither in the lexicon nor in `letters`
  // is left out.
  return [...known].map((letter) => (lexicon.has(letter) ? letter : (letters[letter] ?? ''))).join(' ')
}
