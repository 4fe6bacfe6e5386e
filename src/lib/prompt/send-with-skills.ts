import { skillInstructionText } from './agent-notes'

type Skill = { id: string; name: string }

export type SkillCalls = {
  /** The skills of the session's folder. */
  listSkills(): Promise<readonly Skill[]>
  /** Adds a text that the agent reads before the prompt. */
  instruct(text: string): Promise<unknown>
  /** `skills`: undefined for none. */
  sendPrompt(skills: { id: string }[] | undefined): Promise<unknown>
  /** The prompt was refused because of its skills. */
  isSkillRefusal(error: unknown): boolean
}

/** Sends a prompt with the skills that the user named. Those that OpenCode does not take are named to the agent in words. */
export async function sendWithSkills(names: readonly string[], calls: SkillCalls): Promise<void> {
  const instruct = async (unattached: readonly string[]) => {
    if (unattached.length > 0) await calls.instruct(skillInstructionText(unattached))
  }
  const { attached, unresolved } = await resolveSkills(names, calls)
  await instruct(unresolved)
  try {
    await calls.sendPrompt(attached.length > 0 ? attached.map(({ id }) => ({ id })) : undefined)
  } catch (failure) {
    if (attached.length === 0 || !calls.isSkillRefusal(failure)) throw failure
    await instruct(attached.map(({ name }) => name))
    await calls.sendPrompt(undefined)
  }
}

/** When they can't be listed, none is found. */
async function resolveSkills(names: readonly string[], { listSkills }: SkillCalls): Promise<{ attached: Skill[]; unresolved: string[] }> {
  if (names.length === 0) return { attached: [], unresolved: [] }
  const skills = await listSkills().catch((error: unknown) => {
    console.warn('Could not list skills; naming them in an instruction instead:', error)
    return []
  })
  const attached = new Map<string, string>()
  const unresolved: string[] = []
  for (const name of names) {
    const skill = skills.find((one) => one.name === name) ?? skills.find((one) => one.id === name)
    if (!skill) unresolved.push(name)
    else if (!attached.has(skill.id)) attached.set(skill.id, name)
  }
  return { attached: [...attached].map(([id, name]) => ({ id, name })), unresolved }
}
