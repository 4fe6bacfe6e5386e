/*
 * Plays one short script for each of several tools. Where a later step depends on a call, its
 * result goes through required. Where a failure is a possible or wanted outcome, the script reads
 * the ok field or ignores the result and speaks about it afterwards. Scripts that touch
 * demonstration files provide them first, so that their edits and searches find the expected text.
 */
import { required } from '../runs/turn'
import { provide } from './demonstration-files'
import type { Script } from './script'

export const toolScripts: Script[] = [
  {
    name: 'todo',
    title: 'Keeps a list of what is left to do',
    async play(turn) {
      const steps = ['Read the notes', 'Correct the amount of salt', 'Tell what changed']
      // Builds the whole list for a number of finished steps: list(1) gives completed,
      // in_progress, pending, and list(3) leaves nothing open. The const assertions keep each
      // status a literal type, where TypeScript would otherwise widen it to string.
      const list = (done: number) => ({
        todos: steps.map((content, index) => ({
          content,
          status: index < done ? ('completed' as const) : index === done ? ('in_progress' as const) : ('pending' as const),
        })),
      })
      await turn.call('todo', list(0))
      // Puts back the wording "a little more salt", which the edit below looks for and which an
      // earlier run has replaced.
      await provide(turn, 'morvalen-demo/notes/monday.md')
      await turn.call('read', { path: 'morvalen-demo/notes/monday.md' })
      await turn.call('todo', list(1))
      required(
        await turn.call('edit', { path: 'morvalen-demo/notes/monday.md', oldString: 'a little more salt', newString: '12 g of salt' }),
      )
      await turn.call('todo', list(2))
      await turn.say('The note now names an amount: 12 g of salt.')
      await turn.call('todo', list(3))
      await turn.say('Nothing is left on the list.')
    },
  },
  {
    name: 'websearch',
    title: 'Searches the web (with scripted results) and fetches a page',
    async play(turn) {
      // Neither result goes through required, so the script also finishes when there is no
      // network. Each half of the answer is then chosen by its own ok field: a failed search
      // answers with its own text, a failed fetch with a fixed sentence.
      const found = await turn.call('websearch', { query: 'sourdough starter', numResults: 3 })
      const page = await turn.call('webfetch', { url: 'https://example.com/', format: 'markdown', timeout: 5 })
      await turn.say(
        [
          found.ok ? 'The search results are scripted and say so.' : found.text,
          page.ok ? 'The page was really fetched.' : 'The page could not be fetched, as its row says.',
        ].join(' '),
      )
    },
  },
  {
    name: 'codesearch',
    title: 'Searches public code (with a scripted result)',
    async play(turn) {
      const found = await turn.call('codesearch', { query: 'round to two decimals', tokensNum: 1000 })
      await turn.say(found.ok ? 'The result is scripted and says so.' : found.text)
    },
  },
  {
    name: 'move',
    title: 'Moves its session to another folder, and back',
    async play(turn) {
      // Kept before the first move, because the way back needs the directory where the session
      // began and not the one it is in by then.
      const home = turn.run.directory
      await provide(turn, 'morvalen-demo/notes/monday.md')
      await turn.say('I go to where the notes are.')
      required(await turn.call('session_move', { directory: 'morvalen-demo/notes' }))
      // Reads the directory from the run again instead of using the saved one, so that the call
      // follows the session to where it has moved.
      await turn.call('read', { path: turn.run.directory })
      required(await turn.call('session_move', { directory: home }))
      await turn.say('The session is back in the folder where it began.')
    },
  },
  {
    name: 'skill',
    title: 'Loads a skill',
    async play(turn) {
      required(await turn.call('skill', { id: 'morvalen-demonstration' }))
      await turn.say('The skill explains how these scripts are played. Skills of your own are found in `.opencode/skills/`.')
    },
  },
  {
    name: 'plan',
    title: 'Names its session, plans, looks for a model and answers with a record',
    async play(turn) {
      await turn.call('session_rename', { title: 'Plan the baking day' })
      // Planning lasts from here to plan_exit. The calls between them look up models and hand over
      // a record, and none of them writes a file.
      await turn.call('plan_enter', {})
      await turn.say('While I plan I change nothing. First I see which models could do the work.')
      await turn.call('models', { search: 'demonstration' })
      // The record mixes texts, numbers, a boolean and a list of objects, so a display of it has
      // to cope with nested values. The closing sentence speaks of three steps and has to change
      // with this list.
      await turn.call('StructuredOutput', {
        title: 'Baking day',
        steps: [
          { name: 'Feed the starter', hours: 8 },
          { name: 'Knead and rest', hours: 4 },
          { name: 'Bake', hours: 1 },
        ],
        needsOven: true,
        recipe: 'https://example.com/bread',
      })
      await turn.call('plan_exit', {})
      await turn.say('The plan has three steps, and the session has a name.')
    },
  },
  {
    name: 'execute',
    title: 'Writes a script that calls other tools',
    async play(turn) {
      // Makes sure that the pattern in the code below finds at least two files, even in a folder
      // where no script has played yet.
      await provide(turn, 'morvalen-demo/recipes/scale.mjs', 'morvalen-demo/recipes/scale.test.mjs')
      await turn.say('Counting lines in every file is quicker with a small script.')
      // The code is a template, so the doubled backslash reaches the tool as a single one and
      // splits at line breaks. The tools are called from inside the code, one file after the
      // other, and the returned object becomes the answer of the call.
      required(
        await turn.call('execute', {
          code: `const files = (await tools.glob({ pattern: 'morvalen-demo/**/*.mjs' })).split('\\n')
const counts = {}
for (const path of files) {
  const text = await tools.read({ path })
  counts[path] = text.split('\\n').length - 4
}
return { files: files.length, lines: counts }`,
        }),
      )
      // Nothing provides this file, so the read inside the code is expected to fail. The result is
      // not passed to required, and the closing sentence explains the failure.
      await turn.call('execute', { code: `await tools.read({ path: 'morvalen-demo/missing.txt' })` })
      await turn.say('The first script answered with the counts. The second one asked for a file that does not exist.')
    },
  },
]
