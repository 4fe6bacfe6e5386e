/*
 * Shows a conversation in trouble: a provider that refuses, an answer that breaks off, and a
 * history that has grown long. The scripts bring this about through `turn.retry`, `turn.fail` and
 * `turn.compact`, without needing a real failure.
 */
import type { Script } from './script'

const overloaded = { type: 'provider.overloaded', message: 'The provider is overloaded.', status: 529 }

export const troubleScripts: Script[] = [
  {
    name: 'retry',
    title: 'Is refused twice by its provider, then goes on',
    async play(turn) {
      await turn.retry(1, overloaded, 3000)
      // Two refusals are played, numbered 1 and 2, which makes the answer below the third attempt.
      await turn.retry(2, overloaded, 6000)
      await turn.say('The provider answered at the third attempt. Nothing was lost in between.')
    },
  },
  {
    name: 'error',
    title: 'Ends with an error in the middle of an answer',
    async play(turn) {
      await turn.think('This answer will not come to its end.')
      // Stops in the middle of a sentence, so that the error after it meets an unfinished answer.
      await turn.say('I begin with an overview. The project has three parts, and the first of them')
      await turn.fail({ type: 'provider.quota', message: 'The monthly limit of this account has been reached.', status: 429 })
    },
  },
  {
    name: 'compact',
    title: 'Summarises the conversation to make room',
    async play(turn) {
      await turn.say('The conversation is getting long. I will sum it up before I go on.')
      await turn.compact()
      await turn.say('From here on I work with the summary. Everything above can still be read.')
    },
  },
]
