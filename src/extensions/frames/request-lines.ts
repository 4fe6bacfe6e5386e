import { fewAtATime } from '../../lib/in-turn'
import { pause } from '../../lib/pause'
import { ExtensionHostError } from './frame-messages'

// A browser keeps only six connections to a server, and gives up where thousands of calls wait. The window needs some of them, too.

/** Of one extension. No page that means well has more questions open. */
const mostOpen = 500
/** With more than these, each answer is followed by a rest, in which the window and the server do what they are there for. */
const manyOpen = 100
/** In milliseconds. */
const longestRest = 100

type Asking = { guestId: string; isCurrent(): boolean }
type Line = { run: ReturnType<typeof fewAtATime>; open: number }

function createLine(atATime: number, ofEach: number) {
  const forAll = fewAtATime(atATime)
  const lines = new Map<string, Line>()
  return async function inLine<Result>({ guestId, isCurrent }: Asking, ask: () => Promise<Result>): Promise<Result> {
    const line = lines.get(guestId) ?? { run: fewAtATime(ofEach), open: 0 }
    lines.set(guestId, line)
    if (line.open >= mostOpen) throw new ExtensionHostError('HOST_REJECTED', 'This extension asks for too much at once.')
    line.open += 1
    try {
      return await line.run(() =>
        forAll(async () => {
          if (!isCurrent()) throw new ExtensionHostError('DISABLED', 'Extension is unavailable.')
          const begun = performance.now()
          const answer = await ask()
          if (line.open > manyOpen) await pause(Math.min(longestRest, 4 * (performance.now() - begun)))
          return answer
        }),
      )
    } finally {
      line.open -= 1
    }
  }
}

/** For the answers of models and foreign services, which take long. */
export const inSlowLine = createLine(3, 2)
/** For what the server knows by itself. */
export const inQuickLine = createLine(2, 2)
/** For what the window does itself. */
export const inOwnLine = createLine(1, 1)
/** For files of a package that a page names while it runs. These come another way, which carries more at once. */
export const inFileLine = createLine(8, 8)
