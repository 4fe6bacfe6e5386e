/*
 * Plays shell commands in front of a reader: a long output, failures, slow work, background work
 * and requests for permission. The plays that run a demonstration program have `provide` put its
 * file in place first, then call the shell and comment on what came of it. Only two of them look
 * at `ok`; starts in the background go through `required`, and the other results are dropped
 * because the play goes on either way.
 */
import { required } from '../runs/turn'
import { commands } from './demonstration-commands'
import { provide } from './demonstration-files'
import type { Script } from './script'

export const commandScripts: Script[] = [
  {
    name: 'output',
    title: 'Runs a program that prints 10,000 lines',
    async play(turn) {
      await provide(turn, 'morvalen-demo/programs/lines.mjs')
      await turn.say('This program prints ten thousand lines.')
      const result = await turn.call('shell', { command: commands.lines, description: 'Print 10,000 lines' })
      // Without a successful run there is no long output to explain, so the text of the failure is
      // said instead and the play ends here.
      if (!result.ok) return turn.say(result.text)
      await turn.say('It is done. An agent sees only the end of an output this long; the first line says where all of it lies.')
    },
  },
  {
    name: 'failing',
    title: 'Runs commands that fail: an exit code, a time limit, an unknown program',
    async play(turn) {
      await provide(turn, 'morvalen-demo/programs/crash.mjs', 'morvalen-demo/programs/stuck.mjs')
      await turn.say('The first program ends with an error.')
      // The results of these three calls are not looked at: failures are expected, and the play
      // has to reach the next call whatever came of this one.
      await turn.call('shell', { command: commands.crash, description: 'Start the program' })
      await turn.say('It reads `settings.host.name`, and there is no `host`. The next command takes too long for its limit.')
      await turn.call('shell', { command: commands.stuck, description: 'Wait for something slow', timeout: 1000 })
      await turn.call('shell', { command: commands.unknown, description: 'Run what is not installed' })
      await turn.say('None of this is anything to worry about: the script only shows what failures look like.')
    },
  },
  {
    name: 'slow-command',
    title: 'Waits for a slow command, which you can move to the background',
    async play(turn) {
      await provide(turn, 'morvalen-demo/programs/countdown.mjs')
      await turn.say('This takes a while. You can move it to the background, and I will go on without it.')
      // The sentence after this call holds in both cases: the command has ended by itself, or the
      // reader has moved it to the background. That is why the result is not needed.
      await turn.call('shell', { command: commands.countdown, description: 'Count down' })
      await turn.say('I am no longer waiting for it.')
    },
  },
  {
    name: 'background',
    title: 'Starts a command in the background and goes on working',
    async play(turn) {
      await provide(turn, 'morvalen-demo/programs/countdown.mjs')
      await turn.say('I start the countdown in the background.')
      // With `background` the wait is for the start, not for the end. The next sentence says that
      // the countdown runs, so a start that failed must not pass unnoticed.
      required(await turn.call('shell', { command: commands.countdown, description: 'Count down', background: true }))
      await turn.say('It runs while I go on. The card above shows its output and can stop it; I will say when it has ended.')
    },
  },
  {
    name: 'background-failing',
    title: 'Starts a command in the background that fails there',
    async play(turn) {
      await provide(turn, 'morvalen-demo/programs/crash.mjs')
      // What is checked here is the start. The crash comes later, and its reason is left to the
      // card.
      required(await turn.call('shell', { command: commands.crash, description: 'Start the program', background: true }))
      await turn.say('This one will not get far. Its card will say why.')
    },
  },
  {
    name: 'permission',
    title: 'Asks for permission: once, for good, and to be refused',
    async play(turn) {
      await turn.say('I am going to ask for three things. Answer as you like; "always" for the second one shows the most.')
      const first = await turn.call('shell', { command: 'node --version', description: 'Find out which Node.js this is' })
      const second = await turn.call('shell', { command: 'git status --short', description: 'See what has changed' })
      // Word for word the command before it, so that a lasting answer given there shows its effect
      // here.
      const again = await turn.call('shell', { command: 'git status --short', description: 'The same command once more' })
      const third = await turn.call('read', { path: '..' })
      // Four results make three lines, because the repeated command shares one with its first run:
      // `ok` twice reads "allowed, then allowed".
      const lines = [
        `- The version: ${first.ok ? 'allowed' : 'refused'}`,
        `- What has changed: ${second.ok ? 'allowed' : 'refused'}, then ${again.ok ? 'allowed' : 'refused'}`,
        `- The folder above this one: ${third.ok ? 'allowed' : 'refused'}`,
      ]
      await turn.say(`This is how it went:\n\n${lines.join('\n')}`)
    },
  },
]
