/*
 * Plays the file tools on the small project below `morvalen-demo/`: reading, searching, editing
 * and patching. `provide` puts the files in place before the steps that count on them. The edits
 * and the patch name exact pieces of those files, so the demonstration files and the texts here
 * have to change together.
 */
import { required } from '../runs/turn'
import { provide, removeLeftovers } from './demonstration-files'
import type { Script } from './script'

export const fileScripts: Script[] = [
  {
    name: 'read',
    title: 'Looks around the project and reads files, several at once',
    async play(turn) {
      await turn.think('I do not know this project yet. First I list its folder, then I read what looks like an introduction.')
      await turn.say('I will look at what is here first.')
      await turn.call('read', { path: '.' })
      const documents = await turn.call('glob', { pattern: '*.{md,json}' })
      // A failed search and an empty one both give no paths; without the second check the sentence
      // "No files found." would be read as a path. Of ten hits the first three are taken.
      const paths = !documents.ok || documents.text === 'No files found.' ? [] : documents.text.split('\n').slice(0, 3)
      await provide(turn, 'morvalen-demo/recipes/scale.mjs')
      // The last call is meant to miss its file. With three documents found, five reads go out
      // together.
      const reads = await turn.together(
        ...paths.map((path) => ({ tool: 'read' as const, input: { path, limit: 40 } })),
        { tool: 'read', input: { path: 'morvalen-demo/recipes/scale.mjs', offset: 2 } },
        { tool: 'read', input: { path: 'morvalen-demo/no-such-file.md' } },
      )
      // Counts what succeeded, not what was called: three documents and the recipe make "4 files",
      // no documents at all "one file".
      const count = reads.filter(({ ok }) => ok).length
      await turn.say(`I read ${count === 1 ? 'one file' : `${count} files`}. One more was missing, which the last call shows.`)
    },
  },
  {
    name: 'search',
    title: 'Searches texts and file names',
    async play(turn) {
      await provide(turn, 'morvalen-demo/recipes/scale.mjs', 'morvalen-demo/recipes/scale.test.mjs')
      await turn.say('Where are recipes scaled, and who uses it?')
      await turn.together(
        { tool: 'grep', input: { pattern: 'scale\\(', path: 'morvalen-demo', include: '*.mjs' } },
        { tool: 'glob', input: { pattern: 'morvalen-demo/**/*.test.*' } },
      )
      await turn.call('grep', { pattern: 'a text that stands nowhere in here', path: 'morvalen-demo', literal: true })
      await turn.say('`scale` is defined in `morvalen-demo/recipes/scale.mjs` and used by its test. The last search found nothing.')
    },
  },
  {
    name: 'edit',
    title: 'Changes files and shows the differences, with a mistake found on the way',
    async play(turn) {
      await provide(turn, 'morvalen-demo/recipes/scale.mjs', 'morvalen-demo/recipes/settings.json')
      await turn.think('Amounts are not rounded. The number of decimals belongs into the settings, so two files change.')
      await turn.say('Scaled amounts get long tails such as 0.30000000000000004. I will round them.')
      // After this edit the recipe calls `round`, which only the next edit defines. Either one
      // alone would leave the module broken, so both go through `required`.
      required(
        await turn.call('edit', {
          path: 'morvalen-demo/recipes/scale.mjs',
          oldString: 'amount: amount * factor, unit',
          newString: 'amount: round(amount * factor), unit',
        }),
      )
      // The replaced line stands again at the end of the new text, so the constant and `round`
      // land above it. With two decimals, 0.30000000000000004 is multiplied by 100, rounded to 30
      // and divided to 0.3.
      required(
        await turn.call('edit', {
          path: 'morvalen-demo/recipes/scale.mjs',
          oldString: '/** Scales a recipe to another number of servings. */',
          newString: `const decimals = 2

function round(amount) {
  return Math.round(amount * 10 ** decimals) / 10 ** decimals
}

/** Scales a recipe to another number of servings. */`,
        }),
      )
      // Leaves out the comma after `"metric"`, which makes the JSON invalid. The result is kept
      // because its diagnostics decide about the next step.
      const broken = await turn.call('edit', {
        path: 'morvalen-demo/recipes/settings.json',
        oldString: '"units": "metric",',
        newString: '"units": "metric"\n  "rounding": "half up",',
      })
      if (broken.metadata.diagnostics) {
        await turn.say('That left out a comma. I will put it in.')
        // The line break in `oldString` matters: `"metric"` directly before the end of a line is
        // found only while the comma is missing.
        await turn.call('edit', { path: 'morvalen-demo/recipes/settings.json', oldString: '"metric"\n', newString: '"metric",\n' })
      }
      await turn.say('Amounts are now rounded to two decimals, in `morvalen-demo/recipes/scale.mjs`.')
    },
  },
  {
    name: 'patch',
    title: 'Changes, adds, moves and deletes files with one patch',
    async play(turn) {
      await provide(turn, 'morvalen-demo/notes/monday.md', 'morvalen-demo/notes/old-plan.md')
      await turn.say('I will sort the notes: one is moved, one is new, one goes.')
      // The patch moves one file to the first path and adds another at the second. What an earlier
      // play left there has to go first.
      await removeLeftovers(turn, 'morvalen-demo/notes/week/monday.md', 'morvalen-demo/notes/week/tuesday.md')
      // Within the patch a leading space keeps a line, `-` removes one and `+` adds one. So `--
      // Bread` removes a line that itself begins with a dash.
      const result = await turn.call('patch', {
        patchText: `*** Begin Patch
*** Update File: morvalen-demo/notes/monday.md
*** Move to: morvalen-demo/notes/week/monday.md
@@ # Monday
-- Bread: a little more salt
+- Bread: 12 g of salt for each kilogram of flour
 - Ask for the oven's manual
*** Add File: morvalen-demo/notes/week/tuesday.md
+# Tuesday
+
+- Try the rye bread
*** Delete File: morvalen-demo/notes/old-plan.md
*** End Patch`,
      })
      await turn.say(result.ok ? 'The notes are sorted by day now.' : result.text)
    },
  },
]
