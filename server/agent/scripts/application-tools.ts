/*
 * Scripts in which the agent uses what the application offers: rendered pages, notifications,
 * notes and memory, the file view, the browser and further sessions. Each plays on a turn, makes
 * its tool calls one after another and chooses its closing words by their outcomes. A failed call
 * mostly does not throw but returns its message as text, which the script then says. Results that
 * a script builds on arrive as JSON in that same text, so `ok` is checked before parsing.
 */
import { readFile } from 'node:fs/promises'
import { required, type Turn } from '../runs/turn'
import { locateInProject } from '../tools/files/project-path'
import { commands } from './demonstration-commands'
import { provide } from './demonstration-files'
import { chartPage, choicePage, picturePage } from './page-texts'
import type { Script } from './script'

/**
 * Shows a page and holds the script until the call returns with the answer.
 * `{"answer":{"summary":"Rye"}}` leads to "Rye it is."; an answer without a summary is taken to
 * mean that the user wrote a message instead.
 */
async function askByPage(turn: Turn, title: string, html: string): Promise<void> {
  const { ok, text } = await turn.call('morvalen_render', { title, html, awaitAnswer: true })
  if (!ok) return turn.say(text)
  const { answer } = JSON.parse(text) as { answer: { summary?: string } }
  await turn.say(answer.summary ? `${answer.summary} it is.` : 'You wrote instead of choosing, which is fine.')
}

/** The tools that the application itself offers the agent. */
export const applicationScripts: Script[] = [
  {
    name: 'page',
    title: 'Draws pages of its own: a chart to play with, and a picture from the project',
    async play(turn) {
      // Comes first because the shell command needs the program to be in the project.
      await provide(turn, 'morvalen-demo/programs/picture.mjs')
      await turn.call('shell', { command: commands.picture, description: 'Draw a picture' })
      const chart = await turn.call('morvalen_render', { title: 'What goes into the bread', html: chartPage })
      await turn.call('morvalen_render', { title: 'Hills', html: picturePage })
      await turn.say(chart.ok ? 'Both pages follow your theme. Move the slider to scale the recipe.' : chart.text)
    },
  },
  {
    name: 'ask-page',
    title: 'Asks through a page and waits for the answer; the page may be an HTML file of the project',
    parameters: '[file]',
    async play(turn, [path]) {
      if (!path) return askByPage(turn, 'Which bread comes next?', choicePage)
      // One line is enough here: the call shows the access in the conversation, and a failure ends
      // the script before the file is opened directly.
      const read = await turn.call('read', { path, limit: 1 })
      if (!read.ok) return turn.say(read.text)
      // The tool result holds only the first line, so the whole page is read from disk, at the
      // place that the project's directory gives for the path.
      await askByPage(turn, path, await readFile((await locateInProject(turn.run.directory, path)).absolute, 'utf8'))
    },
  },
  {
    name: 'notify',
    title: 'Sends a notification',
    async play(turn) {
      const sent = await turn.call('morvalen_notify', { title: 'The dough has risen', body: 'It can go into the oven now.' })
      // Success means that the notification was handed over, not that the user saw it, hence the
      // careful wording.
      await turn.say(sent.ok ? 'I have sent a notification. It shows if notifications are switched on.' : sent.text)
    },
  },
  {
    name: 'keep-notes',
    title: 'Keeps a note, a to-do and a plan for the project, and remembers something itself',
    async play(turn) {
      // Each of these calls is a step of its own, since the next one begins only after the one
      // before has its result.
      const note = await turn.call('morvalen_knowledge', {
        action: 'add',
        kind: 'note',
        text: 'The starter is fed at eight\n\nIt needs four hours after that.',
      })
      const todo = await turn.call('morvalen_knowledge', { action: 'add', kind: 'todo', text: 'Buy rye flour' })
      const steps = '- [x] Feed the starter\n- [ ] Knead\n- [ ] Bake'
      const plan = await turn.call('morvalen_knowledge', { action: 'add', kind: 'plan', title: 'Bread for Sunday', text: steps })
      const memory = await turn.call('morvalen_memory', {
        action: 'save',
        scope: 'project',
        type: 'preference',
        title: 'Units',
        body: 'The user weighs everything, water too.',
      })
      // All four are tried whatever happens to the others, and what succeeded stays. Only the
      // first failure in this order is told.
      const failed = [note, todo, plan, memory].find(({ ok }) => !ok)
      await turn.say(failed ? `Not all of it is written down: ${failed.text}` : 'I have written it down.')
    },
  },
  {
    name: 'drop-note',
    title: 'Deletes the newest note of the project',
    async play(turn) {
      const list = await turn.call('morvalen_knowledge', { action: 'list', kind: 'note' })
      if (!list.ok) return turn.say(list.text)
      // Takes the first entry, which is the newest only as long as the tool lists the newest
      // first. An empty list leaves `note` undefined.
      const {
        notes: [note],
      } = JSON.parse(list.text) as { notes: { id: string }[] }
      // `required` throws if the removal fails, so the sentence below is not said of a note that
      // is still there.
      if (note) required(await turn.call('morvalen_knowledge', { action: 'remove', kind: 'note', id: note.id }))
      await turn.say(note ? 'I have deleted it.' : 'There is no note.')
    },
  },
  {
    name: 'open-file',
    title: 'Opens a file of the project beside the conversation',
    async play(turn) {
      const path = 'morvalen-demo/programs/picture.mjs'
      // The file has to exist before the application can open it.
      await provide(turn, path)
      const opened = await turn.call('morvalen_control', { action: 'open-file', path })
      await turn.say(opened.ok ? 'The program that draws the picture is open beside us.' : opened.text)
    },
  },
  {
    name: 'browse',
    title: 'Opens a page of a development server in the browser beside the conversation, reads it, presses a button and takes a picture',
    parameters: 'address [button]',
    // The first word is the address, and the rest is joined again, so a button's label may have
    // spaces: "Add to cart" arrives as three words.
    async play(turn, [url = 'http://localhost:5173', ...label]) {
      const opened = await turn.call('morvalen_web', { action: 'open', url })
      if (!opened.ok) return turn.say(opened.text)
      const { drivable } = JSON.parse(opened.text) as { drivable: boolean }
      // An open page is not enough: reading, pressing and capturing need one that can be driven,
      // so the script stops here.
      if (!drivable) return turn.say('The page is open beside us. I can only work in it when you use the desktop application.')
      const read = await turn.call('morvalen_web', { action: 'snapshot' })
      if (!read.ok) return turn.say(read.text)
      const { title, elements } = JSON.parse(read.text) as { title: string; elements: { tag: string; label?: string }[] }
      // Without a given label the first button of the page is pressed. If there is none, or it has
      // no label, `text` is undefined and the click is left out.
      const text = label.join(' ') || elements.find(({ tag }) => tag === 'button')?.label
      const pressed = text ? await turn.call('morvalen_web', { action: 'click', text }) : null
      // Taken after the click, so that it shows the page as the click left it. It is also taken
      // when the click fails.
      const picture = await turn.call('morvalen_web', { action: 'capture' })
      await turn.say(
        [`I have read "${title}".`, pressed && (pressed.ok ? `I have pressed "${text}".` : pressed.text), !picture.ok && picture.text]
          .filter(Boolean)
          .join(' '),
      )
    },
  },
  {
    name: 'dispatch',
    title: 'Lists the sessions and starts another one, whose result comes back later',
    async play(turn) {
      await turn.call('morvalen_control', { action: 'sessions' })
      const started = await turn.call('morvalen_control', { action: 'start', title: 'Look for the oven', prompt: 'search for "oven"' })
      // Tells only of the start, as the script ends without waiting for the other session.
      await turn.say(started.ok ? 'A second session has begun. Its result will appear here.' : started.text)
    },
  },
]
