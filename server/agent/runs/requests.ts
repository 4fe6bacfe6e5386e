/*
 * Recognises a few requests by their wording and carries out each with one tool call and a short
 * report. The first form that fits wins, and its `subject`, freed of quotes, goes to the handler.
 * When a call fails, its text is the answer and the handler stops there.
 */
import type { Turn } from './turn'

/** A handful of plain requests that need no language model to be understood. Files and folders may be mentioned by "@". */
const quoted = `"[^"]+"|'[^']+'|\`[^\`]+\``
/**
 * Forms are anchored at both ends, so extra words make them fail. A search takes up to three words
 * without quotes: `flour` fits, `a way to make this quicker` has six and does not.
 */
const requests: { form: RegExp; act: (turn: Turn, subject: string) => Promise<void> }[] = [
  { form: /^(?:list|show)(?: me)?(?: all| the| my)* files(?: in @?(?<subject>\S+))?[.?!]?$/i, act: listFiles },
  // A path, not "read the letter and answer it".
  { form: new RegExp(`^(?:read|open) @?(?<subject>${quoted}|\\S+)$`, 'i'), act: readFile },
  // A command, not "run the tests".
  { form: /^run (?!(?:the|a|an|all|my|our|it|this|that|some)\b)(?<subject>\S[\s\S]*)$/i, act: runCommand },
  { form: new RegExp(`^(?:search|grep)(?: for)? (?<subject>${quoted}|\\S+(?: \\S+){0,2})$`, 'i'), act: searchText },
]

/** What the user asks for, if it is one of them. */
export function findRequest(text: string): ((turn: Turn) => Promise<void>) | null {
  for (const { form, act } of requests) {
    // The forms do not know "please", so it is dropped first: `Please list all files in src` gives
    // the subject `src`.
    const match = form.exec(text.trim().replace(/^please /i, ''))
    if (match) return (turn) => act(turn, unquote(match.groups?.subject ?? ''))
  }
  return null
}

/**
 * Strips quotes only if the same mark stands at both ends: `"my notes.txt"` loses them, `"notes`
 * stays as it is.
 */
function unquote(text: string): string {
  return /^(["'`])([\s\S]*)\1$/.exec(text.trim())?.[2] ?? text.trim()
}

async function listFiles(turn: Turn, folder: string): Promise<void> {
  const found = await turn.call('glob', { pattern: '**/*', ...(folder ? { path: folder } : {}) })
  if (!found.ok) return turn.say(found.text)
  const files = found.text.split('\n').filter((line) => line && !line.startsWith('('))
  if (found.text === 'No files found.') return turn.say('There are no files here yet.')
  const shown = files
    .slice(0, 30)
    .map((file) => `- \`${file}\``)
    .join('\n')
  // Exactly 30 files are called complete; from 31 on the answer says that it shows the first 30.
  await turn.say(files.length > 30 ? `The first 30 files:\n\n${shown}` : `These are the files:\n\n${shown}`)
}

async function readFile(turn: Turn, path: string): Promise<void> {
  const file = await turn.call('read', { path })
  if (!file.ok) return turn.say(file.text)
  // Without the content tags there is no number, and the answer leaves the count out.
  const lines = /<content>\n([\s\S]*)\n<\/content>/.exec(file.text)?.[1]?.split('\n').length
  await turn.say(`I have read \`${path}\`${lines ? `: ${count(lines, 'line')}` : ''}. It is in the call above.`)
}

async function runCommand(turn: Turn, command: string): Promise<void> {
  const result = await turn.call('shell', { command })
  if (!result.ok) return turn.say(result.text)
  // Asked before the exit code, which a command that is still running does not have.
  if (result.metadata.background) return turn.say('The command goes on in the background. I will say when it has ended.')
  const { exit } = result.metadata
  await turn.say(exit === 0 ? 'The command ended without an error.' : `The command ended with exit code ${String(exit)}.`)
}

async function searchText(turn: Turn, text: string): Promise<void> {
  const found = await turn.call('grep', { pattern: text, literal: true, caseSensitive: false })
  if (!found.ok) return turn.say(found.text)
  const matches = found.text === 'No matches found.' ? [] : found.text.split('\n').filter(Boolean)
  // Each match begins with its file, as in `README.md:1:`. Two matches there and one in
  // `docs/bread.md` give 3 lines of 2 files.
  const files = new Set(matches.map((match) => match.split(':')[0]))
  if (matches.length === 0) return turn.say(`Nothing in this project mentions "${text}".`)
  await turn.say(`"${text}" stands in ${count(matches.length, 'line')} of ${count(files.size, 'file')}.`)
}

function count(number: number, noun: string): string {
  return `${number} ${noun}${number === 1 ? '' : 's'}`
}
