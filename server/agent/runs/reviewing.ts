/*
 * Plays both sides of a review, the implementer and the reviewer, chosen by the opening words of
 * the prompt. They share only the files and the conversation: the reviewer looks for `servings >
 * 0` in the folder, the implementer puts it there, and the exact words of praise end the exchange.
 */
import { provide } from '../scripts/demonstration-files'
import { required, type Turn } from './turn'

// Two agents that review each other's work, as far as that goes without a language model. They know the parts by the words with which
// the application asks for them.

const file = 'morvalen-demo/recipes/scale.mjs'
const begin = 'export function scale(recipe, servings) {\n'
const next = '  const factor'
const condition = 'servings > 0'
/**
 * The negation also refuses `NaN`: `NaN > 0` is false, so it throws, while `servings <= 0` would
 * let it pass. The text contains `condition`, by which both sides recognise the mended file.
 */
const check = `  if (!(${condition})) throw new RangeError('A recipe is for one person at least.')\n`
const praise = 'The number of servings is checked. Nothing else has to be mended.'

const parts: { form: RegExp; play: (turn: Turn) => Promise<void> }[] = [
  {
    form: /^Write a handoff for a reviewer\./,
    play: (turn) =>
      turn.say(
        `The recipes can be scaled to another number of servings, in \`${file}\`. I am least sure of unusual numbers: no test tries them.`,
      ),
  },
  {
    form: /^Review the (work that is described here|latest work in this folder)\./,
    async play(turn) {
      await turn.think('I look at what is there before I believe the description.')
      await turn.call('glob', { pattern: 'morvalen-demo/recipes/*' })
      await review(turn)
    },
  },
  {
    form: /^Another agent has reviewed your work:/,
    async play(turn) {
      if (turn.run.input.text.includes(praise)) return turn.say('Then the work is done.')
      const read = await turn.call('read', { path: file })
      // Keeps the check from being inserted a second time.
      if (read.text.includes(condition)) return turn.say('1. This was mended before.')
      if (!read.ok) await provide(turn, file)
      // The two known lines are written back with the check between them, so they must stand in
      // the file exactly like this.
      required(await turn.call('edit', { path: file, oldString: begin + next, newString: begin + check + next }))
      await turn.say(`1. Mended: \`scale\` refuses everything that is not above 0, in \`${file}\`.`)
    },
  },
  {
    form: /^The implementer has answered your review:/,
    play: review,
  },
]

async function review(turn: Turn): Promise<void> {
  const { text } = await turn.call('grep', { pattern: condition, path: 'morvalen-demo', literal: true })
  if (!text.includes(condition)) {
    return turn.say(
      `One thing should be mended:\n\n1. \`${file}\`: nobody checks the number of servings. For 0 every amount becomes 0, and the recipe looks valid.`,
    )
  }
  // An earlier note may ask for a certain line as a sign of approval. The latest one counts, and
  // it is added only to the praise, never to a finding.
  const mark = turn.run
    .messages()
    .flatMap((message) => {
      return message.type === 'synthetic' ? (/line that holds only this:\n(.+)/.exec(message.text)?.[1] ?? []) : []
    })
    .at(-1)
  await turn.say(`${praise}${mark ? `\n\n${mark}` : ''}`)
}

/** What a part of a review asks for; null when the text is none. */
export function findReviewPart(text: string): ((turn: Turn) => Promise<void>) | null {
  return parts.find(({ form }) => form.test(text))?.play ?? null
}
