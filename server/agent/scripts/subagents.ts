/*
 * Shows work handed to subagents: two tasks side by side, one that fails, and one in the
 * background. The functions at the top are what the subagents play, each with a `Turn` of its own.
 * The scripts below speak for the parent, pass those functions to `delegateAll` as `work` and read
 * the reports that come back.
 */
import { required, type Turn } from '../runs/turn'
import { provide } from './demonstration-files'
import type { Script } from './script'

/** What the subagents of these scripts do in their own sessions. */
async function lookForTests(turn: Turn): Promise<void> {
  await turn.think('I only need to know where the tests are and what they cover.')
  const found = await turn.call('glob', { pattern: 'morvalen-demo/**/*.test.*' })
  // Keeps only lines that end like a test module, so a text such as "No files found." leads to no
  // reads.
  const tests = found.text.split('\n').filter((path) => path.endsWith('.mjs'))
  await turn.together(...tests.map((path) => ({ tool: 'read' as const, input: { path } })))
  // The answer is written out beforehand. It fits the file that the parent script provides and has
  // to change along with it.
  await turn.say(`There is one test file, \`morvalen-demo/recipes/scale.test.mjs\`. It covers:

1. names and units that stay the same
2. amounts that can be measured`)
}

async function readNotes(turn: Turn): Promise<void> {
  await turn.call('read', { path: 'morvalen-demo/notes/monday.md' })
  await turn.wait(1500)
  await turn.say("The notes name two things to do: **a little more salt** in the bread, and asking for the oven's manual.")
}

async function loseTheConnection(turn: Turn): Promise<void> {
  await turn.say('I will look that up.')
  // Nothing follows the failure, so the sentence before it is all that this subagent says.
  await turn.fail({ type: 'provider.unavailable', message: 'The model is not available at the moment.', status: 503 })
}

async function countSlowly(turn: Turn): Promise<void> {
  // Three rounds, each with a wait of 4000, so the waits alone come to 12000. The parent has long
  // gone on by then.
  for (const part of ['first', 'second', 'third']) {
    await turn.say(`I am looking at the ${part} part.`)
    await turn.call('glob', { pattern: 'morvalen-demo/**/*' })
    await turn.wait(4000)
  }
  await turn.say('I looked at all three parts. Nothing in them needs to change.')
}

export const subagentScripts: Script[] = [
  {
    name: 'subagents',
    title: 'Hands tasks to subagents and waits for them; one fails',
    async play(turn) {
      // Both files have to be there before the subagents start: their work looks for them and does
      // not provide them itself.
      await provide(turn, 'morvalen-demo/recipes/scale.test.mjs', 'morvalen-demo/notes/monday.md')
      await turn.say('Two questions can be answered side by side. I hand them to subagents.')
      const reports = await turn.delegateAll(
        { description: 'Find the tests', prompt: 'Find the tests and say what they cover.', agent: 'explore', work: lookForTests },
        { description: 'Read the notes', prompt: 'Read the notes and list what is left to do.', agent: 'general', work: readNotes },
      )
      // A call of its own, made after the first two have reported. Its result is not kept, so the
      // failure stays out of `reports`.
      await turn.delegateAll({
        description: 'Look up the oven',
        prompt: 'Find out which oven this is.',
        agent: 'general',
        work: loseTheConnection,
      })
      // Counts the first two tasks only: when both succeed, the sentence begins with "2
      // subagents".
      const successes = reports.filter((report) => report.ok).length
      await turn.say(`${successes} subagents reported back, and the last one failed. Their own conversations can be opened from the cards.`)
    },
  },
  {
    name: 'background-subagent',
    title: 'Lets a subagent work in the background',
    async play(turn) {
      await turn.say('This can be done beside everything else.')
      const [started] = await turn.delegateAll({
        description: 'Check every part',
        prompt: 'Look at every part of the demonstration.',
        agent: 'explore',
        background: true,
        work: countSlowly,
      })
      // One task was handed over, so one entry is expected, which `!` tells the compiler. For a
      // background task it stands for the start; the report of the work comes later.
      required(started!)
      await turn.say('The subagent is at work in the background. Its report will appear here.')
    },
  },
]
