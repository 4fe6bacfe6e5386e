/*
 * Chooses what a run plays and sees it through. Work delegated to a subagent goes first; otherwise
 * the input passes a fixed order of checks, and `introduce` takes what none of them knows. A
 * `Hindrance` met while answering input becomes a sentence in the conversation, and other errors
 * are passed on.
 */
import type { RunInput, RunPlayer } from '../kernel'
import { findScript, listScripts } from '../scripts/scripts'
import { takeDelegatedWork } from './delegated-work'
import { introduce } from './introduction'
import { findQuotedWork } from './quoted-work'
import { findRequest } from './requests'
import { findReviewPart } from './reviewing'
import { Hindrance, Turn } from './turn'

/** Plays one turn: what a language model would decide is decided here. */
export const playRun: RunPlayer = async (run) => {
  const turn = new Turn(run, respond)
  // Taking the work also removes it from the waiting ones, so a later prompt in the same session
  // goes to `respond`.
  const work = takeDelegatedWork(run)
  await (work ? work(turn) : respond(turn, run.input))
  await turn.finish()
}

/** Also for messages that arrive in the middle of a turn. */
async function respond(turn: Turn, input: RunInput): Promise<void> {
  try {
    await carryOut(turn, input)
  } catch (error) {
    if (!(error instanceof Hindrance)) throw error
    await turn.say(`I cannot go on: ${error.message}`)
  }
}

async function carryOut(turn: Turn, input: RunInput): Promise<void> {
  // Has to come first: these texts are notes, not prompts, and would otherwise be quoted back by
  // `introduce`.
  if (input.source === 'synthetic') return acknowledge(turn, input)
  if (input.command?.name === 'show') return show(turn, input.command.arguments.trim())
  // Quoted work comes last because it looks at earlier messages, not at this text: `list files`
  // with a line comment attached lists files.
  const request = findReviewPart(input.text) ?? findRequest(input.text) ?? findQuotedWork(turn.run, input)
  return request ? request(turn) : introduce(turn, input)
}

async function show(turn: Turn, request: string): Promise<void> {
  // Empty arguments split into `['']`, so the name is empty and the list of scripts is shown.
  const [name = '', ...parameters] = request.split(/\s+/)
  const script = findScript(name)
  if (script) return script.play(turn, parameters)
  const intro = name ? `There is no script named \`${name}\`. These can be played:` : 'These scripts can be played with `/show NAME`:'
  await turn.say(`${intro}\n\n${listScripts()}`)
}

/** Something in the background has come to its end, or another program added a note. */
async function acknowledge(turn: Turn, { metadata, text }: RunInput): Promise<void> {
  if (metadata.source === 'morvalen-goal') {
    // Without a match an empty string is searched, which fits no request and leads to the refusal
    // below.
    const request = findRequest(/^The goal: ([\s\S]*?)\n<\/system-note>/m.exec(text)?.[1] ?? '')
    return request ? request(turn) : turn.say('I cannot go on with this: it takes a language model, and I have none.')
  }
  if (metadata.source === 'shell') {
    const end = metadata.status === 'timeout' ? 'ran into its time limit' : `ended with exit code ${String(metadata.exit ?? 'unknown')}`
    return turn.say(`The command in the background ${end}.`)
  }
  if (metadata.source === 'subagent') {
    const name = typeof metadata.description === 'string' ? ` "${metadata.description}"` : ''
    const end = metadata.state === 'completed' ? 'has reported back' : 'did not finish its task'
    return turn.say(`The subagent${name} ${end}.`)
  }
  await turn.say('I have read the note.')
}
