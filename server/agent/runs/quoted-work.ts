/*
 * Finds work in what was added before a user's message and hands it back as a function, so that
 * nothing is changed until the caller runs it. Comments on lines lead to renames or removals, and
 * only when there are none does the output of a failed recipe test lead to a repair. Changes go
 * through the turn's tools, and their failures are told in the answer.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Run, RunInput } from '../kernel'
import { roundAmounts, runTest } from '../scripts/day-of-work'
import type { Turn } from './turn'

// What the user has added to a message: comments on lines and output of a terminal. They stand before it, in the words in which
// the application tells them.

type Comment = { path: string; line: string; code: string; text: string }

/**
 * The closing fence must repeat the opening one, so code that holds three backticks stays whole
 * inside a fence of four. Of a range such as `4-6` only the 4 is kept.
 */
const comment =
  /^Comment on `(?<path>[^`]+)` lines (?<line>\d+)-\d+[^\n]*:\n(?<fence>`{3,})[^\n]*\n(?<code>[\s\S]*?)\n\k<fence>\n\n(?<text>[\s\S]*)$/
const failedRecipeTest = /<terminal_context>[\s\S]*recipes\/scale\.test\.mjs[\s\S]*<\/terminal_context>/
const name = '[`"\']?([\\w$-]+)[`"\']?'
const renaming = new RegExp(`^(?:please )?rename ${name} to ${name}[.!]?$`, 'i')
const removal = /^(?:please )?(?:remove|delete) (?:this|these|that|it)(?: lines?)?[.!]?$/i

/** Null: nothing was added that can be worked on without a language model. */
export function findQuotedWork(run: Run, input: RunInput): ((turn: Turn) => Promise<void>) | null {
  const added = readAdded(run, input)
  const comments = added.flatMap((text) => readComment(text) ?? [])
  if (comments.length > 0) return (turn) => answerComments(turn, comments)
  return added.some((text) => failedRecipeTest.test(text)) ? mendRecipes : null
}

/**
 * Collects the synthetic messages directly before the prompt. With an answer at index 4, notes at
 * 5 and 6 and the prompt at 7, `begin` is 5 and the slice is 5 to 7. If the prompt is not found,
 * `end` is -1, and `Math.max` makes the slice empty instead of nearly the whole conversation.
 */
function readAdded(run: Run, { messageID }: RunInput): string[] {
  const messages = run.messages()
  const end = messages.findIndex(({ id }) => id === messageID)
  const begin = messages.findLastIndex(({ type }, index) => index < end && type !== 'synthetic') + 1
  return messages.slice(begin, Math.max(begin, end)).flatMap((message) => (message.type === 'synthetic' ? [message.text] : []))
}

function readComment(added: string): Comment | null {
  const { path, line, code, text } = comment.exec(added)?.groups ?? {}
  return path && line && code !== undefined && text !== undefined ? { path, line, code, text: text.trim() } : null
}

async function answerComments(turn: Turn, comments: Comment[]): Promise<void> {
  const answers: string[] = []
  // One after another, since a rename writes the whole file and has to start from what the comment
  // before it left there.
  for (const entry of comments) answers.push(`- \`${entry.path}\`, line ${entry.line}: ${await carryOut(turn, entry)}`)
  await turn.say(answers.join('\n'))
}

/**
 * A rename covers the whole file, not just the commented lines. The new name is given as a
 * function because in a plain string `$$` would shrink to `$`.
 */
async function carryOut(turn: Turn, { path, code, text }: Comment): Promise<string> {
  const [, oldName, newName] = renaming.exec(text) ?? []
  if (oldName && newName) {
    // A file that cannot be read counts as empty, so the answer is that nothing has this name.
    const content = await readFile(join(turn.run.directory, path), 'utf8').catch(() => '')
    // Not the end of another name, nor what belongs to another thing, as in `Math.round`.
    const renamed = content.replace(new RegExp(`(?<![\\w$.])${oldName.replaceAll('$', '\\$&')}(?![\\w$])`, 'g'), () => newName)
    if (renamed === content) return `Nothing is called \`${oldName}\` there.`
    const { ok, text: reason } = await turn.call('write', { path, content: renamed })
    return ok ? `\`${oldName}\` is called \`${newName}\` now.` : reason
  }
  if (removal.test(text)) {
    // The line break goes with the code, or an empty line would stay behind.
    const { ok, text: reason } = await turn.call('edit', { path, oldString: `${code}\n`, newString: '' })
    return ok ? 'Removed.' : reason
  }
  return 'That takes a language model, and I have none. I can `rename one to another` and `remove this`.'
}

async function mendRecipes(turn: Turn): Promise<void> {
  await turn.think('The test expects 0.3 and gets a little more: 0.1 has no exact form in binary numbers.')
  await turn.call('read', { path: 'morvalen-demo/recipes/scale.mjs' })
  const { ok, text } = await roundAmounts(turn)
  if (!ok) return turn.say(text)
  const passes = await runTest(turn)
  await turn.say(
    `\`morvalen-demo/recipes/scale.mjs\` rounds the amounts now. ${passes ? 'Both tests pass.' : 'The test still fails; its output is above.'}`,
  )
}
