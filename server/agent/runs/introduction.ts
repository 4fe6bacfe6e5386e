/*
 * Composes the fallback answer for a prompt that nothing else could act on. One thought is
 * followed by one message, joined from paragraphs: the quoted prompt, the names of what came with
 * it, then fixed text on what works here. Both helpers yield nothing for missing input, so a bare
 * prompt leaves no empty paragraphs behind.
 */
import type { RunInput } from '../kernel'
import type { Turn } from './turn'

const longestQuote = 400

/** The answer to everything that only a language model could answer. */
export async function introduce(turn: Turn, input: RunInput): Promise<void> {
  await turn.think('This prompt wants an answer that only a language model can give. I have none, so I say what I am and what works here.')
  const quoted = quote(input.text)
  const parts = [
    ...(quoted ? [`You wrote:\n\n${quoted}`] : []),
    ...attachments(input),
    'I cannot answer that: I am the demonstration agent that comes with Morvalen, and there is no language model behind me. ' +
      'What I do is real, though. I read, search and change files in this folder and run commands in it.',
    'Some things to try:\n\n' +
      '- `/show day` plays a small piece of work from the first look to the finished change.\n' +
      '- `/show` lists what else Morvalen can show: questions, permissions, subagents, long outputs, errors.\n' +
      '- `list files`, `read README.md`, `search README` and `run git status` do what they say.\n' +
      '- In comments on changed lines, so do `rename one to another` and `remove this`.',
    'To work with a real agent, open Settings, General: OpenCode is found there or installed.',
  ]
  await turn.say(parts.join('\n\n'))
}

/**
 * Cuts the trimmed text before it is split into lines, so the limit of 400 counts the prompt and
 * not the `> ` marks: 401 characters become at most 400 and three dots. Blank text gives an empty
 * string, which is falsy, and `introduce` then drops the paragraph.
 */
function quote(text: string): string {
  const short = text.trim().length > longestQuote ? `${text.trim().slice(0, longestQuote).trimEnd()}...` : text.trim()
  return (
    short &&
    short
      .split('\n')
      .map((line) => `> ${line}`)
      .join('\n')
  )
}

function attachments({ files, agents, skills }: RunInput): string[] {
  const list = (names: string[]) => names.map((name) => `\`${name}\``).join(', ')
  const images = files.filter((file) => file.mime.startsWith('image/')).map((file) => file.name ?? 'an image')
  const others = files.filter((file) => !file.mime.startsWith('image/')).map((file) => file.name ?? 'a file')
  return [
    ...(images.length > 0 ? [`Attached images: ${list(images)}.`] : []),
    ...(others.length > 0 ? [`Attached files: ${list(others)}.`] : []),
    ...(agents.length > 0 ? [`Mentioned agents: ${list(agents.map((agent) => agent.name))}.`] : []),
    ...(skills.length > 0 ? [`Named skills: ${list(skills.map((skill) => skill.name))}.`] : []),
  ]
}
