import { required, type Turn } from '../runs/turn'
import type { Todo } from '../tools/todo'
import { commands } from './demonstration-commands'
import { provide } from './demonstration-files'
import type { Script } from './script'

const plan = ['See how recipes are scaled', 'Find out why the test fails', 'Round the amounts', 'Write down what changed']

/**
 * Builds the complete list each time instead of a change to it. For example, progress(2) gives
 * completed, completed, in_progress, pending. With progress(4) no index equals done, so all four
 * steps are completed.
 */
function progress(done: number): { todos: Todo[] } {
  const status = (index: number): Todo['status'] => (index < done ? 'completed' : index === done ? 'in_progress' : 'pending')
  return { todos: plan.map((content, index) => ({ content, status: status(index) })) }
}

/** A bug is found, understood, corrected and tested. The test really fails first and really passes afterwards. */
export const dayOfWork: Script = {
  name: 'day',
  title: 'A small piece of work from the first look to the finished change',
  async play(turn) {
    await turn.think(
      'The request is about recipes whose amounts look odd after scaling. ' +
        'I should see the code and its test before I change anything.',
    )
    await turn.say('Scaled recipes show amounts such as 0.30000000000000004 litres. I will find out where that comes from.')
    await turn.call('todo', progress(0))
    // An earlier run leaves scale.mjs with rounding in it. Without this reset the first test would
    // pass and the later edit would not find its old text.
    await provide(turn, 'morvalen-demo/recipes/scale.mjs', 'morvalen-demo/recipes/scale.test.mjs')
    await turn.together(
      { tool: 'grep', input: { pattern: 'amount', path: 'morvalen-demo/recipes', include: '*.mjs' } },
      { tool: 'read', input: { path: 'morvalen-demo/recipes/scale.mjs' } },
      { tool: 'read', input: { path: 'morvalen-demo/recipes/scale.test.mjs' } },
    )
    await turn.call('todo', progress(1))
    await turn.say('There is a test for this. Does it pass?')
    // The result is not used because a failure is expected here: 0.1 times 3 gives
    // 0.30000000000000004, and the strict comparison wants 0.3.
    await runTest(turn)
    await turn.think(
      '0.1 has no exact form in binary numbers, so three times 0.1 is a little more than 0.3. ' +
        'Rounding the result is enough: nobody weighs less than a hundredth.',
    )
    await turn.delegateAll({
      description: 'Look for other amounts',
      prompt: 'Find out whether amounts are calculated anywhere else.',
      agent: 'explore',
      work: async (helper) => {
        // The backslash keeps the star literal in the pattern, so it finds the text "* factor" in
        // scale.mjs.
        await helper.call('grep', { pattern: '\\* factor', path: 'morvalen-demo' })
        await helper.say('Amounts are calculated in one place only: `morvalen-demo/recipes/scale.mjs`.')
      },
    })
    await turn.call('todo', progress(2))
    await turn.say('Amounts are calculated in one place, so one change is enough.')
    required(await roundAmounts(turn))
    // Unlike the first run, this result is kept, because the last line of the report is chosen by
    // it.
    const passes = await runTest(turn)
    await turn.call('todo', progress(3))
    required(
      await turn.call('write', {
        path: 'morvalen-demo/CHANGES.md',
        content: '# Changes\n\n- Scaled amounts are rounded to two decimals.\n',
      }),
    )
    await turn.call('todo', progress(4))
    await turn.say(
      [
        'Scaled amounts are rounded to two decimals now.',
        '- **Cause:** 0.1 cannot be stored exactly, and scaling made the rest visible.\n' +
          '- **Change:** `morvalen-demo/recipes/scale.mjs` rounds each amount.\n' +
          `- **Test:** ${passes ? 'both tests pass' : 'the test still fails; its output is above'}.`,
      ].join('\n\n'),
    )
  },
}

/**
 * The old text must match scale.mjs character for character, so a change to that file in the table
 * of demonstration files has to be repeated here. Rounding works on hundredths: 30.000000000000004
 * becomes 30, and divided by 100 that is 0.3.
 */
export function roundAmounts(turn: Turn) {
  return turn.call('edit', {
    path: 'morvalen-demo/recipes/scale.mjs',
    oldString: 'amount: amount * factor, unit',
    newString: 'amount: Math.round(amount * factor * 100) / 100, unit',
  })
}

/**
 * Gives true only if the call went through and the command ended with exit code 0. Node's test
 * runner sets another code when a test fails, so the two tests must both pass.
 */
export async function runTest(turn: Turn): Promise<boolean> {
  const result = await turn.call('shell', { command: commands.recipeTest, description: 'Test the recipes' })
  return result.ok && result.metadata.exit === 0
}
