/*
 * Plays two scripts whose tool calls produce text that is hard to display. The first writes its
 * own files and then edits, searches and reads them, so its calls build on one another and their
 * order matters. Most of its results are dropped, because a call that fails is part of the show.
 * The second writes one big file and passes that result to required.
 */
import { required } from '../runs/turn'
import { commands } from './demonstration-commands'
import { provide } from './demonstration-files'
import type { Script } from './script'

const folder = 'morvalen-demo/notes/archive/a-folder-with-a-very-long-name/and-another-one-inside-it/and-a-third'
const greetings = `${folder}/greetings-in-several-languages.md`
/**
 * Joins word0 to word59 with hyphens into 409 characters without a blank, so there is no space to
 * wrap at. It holds only letters, digits and hyphens, so it also matches itself when grep takes it
 * as a pattern.
 */
const longLine = Array.from({ length: 60 }, (_, index) => `word${index}`).join('-')

/**
 * Names count from 1 and minutes from 5, so step1 has 5 minutes and step40 has 44. The replaceAll
 * edit below depends on these numbers.
 */
const steps = Array.from({ length: 40 }, (_, index) => `export const step${index + 1} = { minutes: ${5 + index}, heat: 'medium' }`)

export const awkwardScripts: Script[] = [
  {
    name: 'awkward',
    title: 'Gives the tool cards a hard time: long lines, progress bars, no output, right-to-left text, failed calls',
    async play(turn) {
      await provide(turn, 'morvalen-demo/programs/progress.mjs')
      await turn.call('shell', { command: commands.progress, description: 'Show progress, colours and long lines' })
      await turn.call('shell', { command: commands.silent, description: 'Print nothing' })
      await turn.call('write', {
        path: greetings,
        content: `# Greetings\n\nمرحبا بالعالم، الخبز جاهز.\nשלום עולם, הלחם מוכן.\n${longLine}\n`,
      })
      await turn.call('edit', { path: greetings, oldString: 'الخبز جاهز', newString: 'الخبز في الفرن' })
      // This text is not in the file, so the edit has nothing to replace. The result is ignored
      // and the script goes on to read the file.
      await turn.call('edit', { path: greetings, oldString: 'a text that is not there', newString: 'anything' })
      await turn.call('read', { path: greetings })
      await turn.call('grep', { pattern: longLine, path: 'morvalen-demo' })
      await turn.call('write', { path: 'morvalen-demo/recipes/steps.mjs', content: `${steps.join('\n')}\n` })
      // The old text matches wherever the minutes end in 7: 7, 17, 27 and 37, which are step3,
      // step13, step23 and step33. Without replaceAll it would be ambiguous.
      await turn.call('edit', {
        path: 'morvalen-demo/recipes/steps.mjs',
        oldString: "7, heat: 'medium'",
        newString: "7, heat: 'low'",
        replaceAll: true,
      })
      await turn.call('execute', { code: `return Array.from({ length: 10_000 }, (_, index) => 'line ' + (index + 1)).join('\\n')` })
      await turn.call('morvalen_render', { title: 'A page with nothing on it', html: '' })
      await turn.say('Each card above should still be easy to read.')
    },
  },
  {
    name: 'large-file',
    title: 'Writes a file of 10,000 lines',
    async play(turn) {
      // The second column looks random but is the same on each run: the first lines are 1,0 then
      // 2,919 then 3,838.
      const lines = Array.from({ length: 10_000 }, (_, index) => `${index + 1},${(index * 7919) % 1000}`)
      required(await turn.call('write', { path: 'morvalen-demo/weights.csv', content: `${lines.join('\n')}\n` }))
      await turn.say('The whole file is in the card.')
    },
  },
]
