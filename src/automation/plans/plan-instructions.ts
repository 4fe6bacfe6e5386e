import { renderMagicPrompt } from '../../config/magic-prompts'

export type PlanAction = 'implement' | 'improve'

type PlanFacts = { title: string; text: string; /** Of a plan that is a file of the repository. */ path?: string }

/** What the agent is told to carry out a plan, or to make it better. `isElsewhere`: it works where the file may not be, such as in a new worktree. */
export async function writePlanPrompt(
  action: PlanAction,
  { title, text, path }: PlanFacts,
  isElsewhere: boolean,
): Promise<{ prompt: string; instructions: string }> {
  const [prompt, instructions] = await Promise.all([
    renderMagicPrompt(`plan.${action}.visible`, { plan_title: title }),
    renderMagicPrompt(`plan.${action}.instructions`, { plan_title: title, plan_path: path ?? '' }),
  ])
  const note = path ? (isElsewhere ? fileNote : null) : bookNote
  const fitting = path ? instructions : withoutFileLines(action, instructions)
  return { prompt, instructions: note ? [fitting, note, text].join('\n\n') : fitting }
}

/** Whoever carries out a plan that is no file has none to name and none to mark its steps in. */
function withoutFileLines(action: PlanAction, instructions: string): string {
  const isOfFile = action === 'implement' ? /\bplan file\b/i : /^plan file:\s*$/i
  return instructions
    .split('\n')
    .filter((line) => !isOfFile.test(line))
    .join('\n')
}

const fileNote =
  'The plan file may be missing or older where you work. Its current contents follow; write them into that file before you change it.'

const bookNote =
  'The plan is not stored as a file in the repository and has no file path. Its full current contents follow below this note and are ' +
  'the source of truth for the plan. Where the instructions above refer to the plan file, treat the plan as stored in Morvalen project knowledge ' +
  '(it is edited through the Morvalen UI): propose plan revisions as plan text in the chat rather than editing a file.'

/** Whoever checks the goal reads the plan itself, which can be much longer than a goal. */
export function describePlanGoal({ title, path }: PlanFacts): string {
  return `Implement the plan "${title}" end-to-end${path ? ` (plan file: ${path})` : ''}.`
}
