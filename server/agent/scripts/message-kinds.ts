/*
 * Plays answers and endings that differ from plain prose. Two scripts answer with JSON, one bare
 * and one inside a code fence, one thinks for as long as its parameter says, and two end the turn
 * with an error instead of an answer. The data for the messages stands in constants at the top and
 * is put into text when a script is played.
 */
import type { Script } from './script'

const commit = {
  subject: 'Retry failed uploads once',
  highlights: ['Wait 400 ms before the second attempt', 'Log the first failure', 'Leave permanent errors as they are'],
}

const pullRequest = {
  title: 'Retry failed uploads once',
  body: 'Uploads failed for good when the storage service hiccuped.\n\nErrors that pass by themselves are now tried once more.',
}

/**
 * Forty made-up frames, from hop-1.js:12:7 to hop-40.js:51:7, make the error message long enough
 * to fill a page.
 */
const stackTrace = Array.from({ length: 40 }, (_, index) => `    at relay (/srv/gateway/lib/hop-${index + 1}.js:${12 + index}:7)`).join(
  '\n',
)

/** Answers that the transcript shows in a way of their own. */
export const messageKindScripts: Script[] = [
  {
    name: 'commit-message',
    title: 'Answers with a commit message, as it does for the git view',
    play: (turn) => turn.say(JSON.stringify(commit, null, 2)),
  },
  {
    name: 'pull-request',
    title: 'Answers with the description of a pull request',
    // The answer is the same kind of JSON as the commit message but wrapped in a fence, so a
    // reader of it has to unwrap it first. The line breaks in the body are escaped by stringify
    // and stay inside one JSON string.
    play: (turn) => turn.say(`\`\`\`json\n${JSON.stringify(pullRequest, null, 2)}\n\`\`\``),
  },
  {
    name: 'long-thought',
    title: 'Thinks at length before it answers, if its model thinks at all',
    parameters: '[paragraphs]',
    async play(turn, [paragraphs]) {
      // The parameter arrives as text or not at all. A missing one, a word or 0 gives 40
      // paragraphs, 12 gives 12, and 5000 is cut to 1,000.
      const length = Math.min(Number(paragraphs) || 40, 1_000)
      await turn.think(Array.from({ length }, (_, index) => `With ${index + 2} loaves the oven is busy for as many hours.`).join('\n\n'))
      await turn.say('Each loaf takes an hour, so bake as many as the day allows.')
    },
  },
  {
    name: 'signed-out',
    title: 'Is refused because its sign-in has expired',
    play: (turn) => turn.fail({ type: 'provider.auth', message: '401 Unauthorized: token refresh failed', status: 401 }),
  },
  {
    name: 'long-error',
    title: 'Ends with an error that fills a page',
    play: (turn) => turn.fail({ type: 'provider.internal', message: `The gateway has lost the request.\n${stackTrace}`, status: 502 }),
  },
]
