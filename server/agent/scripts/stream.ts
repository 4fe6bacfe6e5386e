import type { Script } from './script'

const defaultSeconds = 30
const defaultRate = 200
const mostPieces = 200_000

/** One round of the text. Each entry is one of the pieces in which a text is sent: at most six letters behind a break. */
const round = [
  '\n\n##',
  ' The',
  ' bread',
  ' of',
  ' the',
  ' day',
  '\n\nFlour',
  ' and',
  ' water',
  ' make',
  ' dough,',
  ' and',
  ' time',
  ' makes',
  ' it',
  ' bread.',
  ' Some',
  ' *salt*',
  ' keeps',
  ' it',
  ' from',
  ' being',
  ' dull.',
  ' The',
  ' oven',
  ' does',
  ' the',
  ' rest.',
  '\n\n-',
  ' Mix',
  ' well',
  '\n-',
  ' Wait',
  ' an',
  ' hour',
  '\n-',
  ' Bake',
  ' it',
  '\n\n```js',
  '\nconst',
  ' loaf',
  ' =',
  ' bake()',
  '\n```',
  '\n\nThen',
  ' it',
  ' cools.',
]

/** A text of exactly this many pieces. */
export function textOfPieces(count: number): string {
  return Array.from({ length: count }, (_, index) => round[index % round.length])
    .join('')
    .trimStart()
}

/** Reads "seconds=10 rate=200" or just "10 200". */
export function readStreamParameters(parameters: string[]): { seconds: number; rate: number } {
  const read = (name: string, place: number, fallback: number) => {
    const text = parameters.find((parameter) => parameter.startsWith(`${name}=`))?.slice(name.length + 1) ?? parameters[place]
    const number = Number(text)
    return Number.isFinite(number) && number > 0 ? number : fallback
  }
  return { seconds: read('seconds', 0, defaultSeconds), rate: read('rate', 1, defaultRate) }
}

export const streamScript: Script = {
  name: 'stream',
  title: 'Streams a long text at an exact speed',
  parameters: `seconds=${defaultSeconds} rate=${defaultRate}`,
  async play(turn, parameters) {
    const { seconds, rate } = readStreamParameters(parameters)
    await turn.say(textOfPieces(Math.min(mostPieces, Math.round(seconds * rate))), { piecesPerSecond: rate })
  },
}
