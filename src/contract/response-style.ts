import { readSetting } from './settings'

/** How the agent writes its answers, by the preset that the user chose. The text is what the agent is told. */
export const responseStyles = {
  concise:
    'Answer briefly. Lead with the result, leave out preambles and summaries of what was just done, and explain only ' +
    'what is not obvious from the change itself.',
  explanatory:
    'Explain as you go. Say why you chose an approach, name alternatives that were worth considering, and point out ' +
    'the ideas and conventions of the code that someone new to it should know.',
  'step-by-step':
    'Answer in numbered steps. Keep each step small enough to be checked by itself, say what it achieves, and end with ' +
    'how to see that the whole works.',
} as const

/** What the agent is told about its style; null when the user wishes none. */
export function responseStyleText(settings: Readonly<Record<string, unknown>>): string | null {
  if (!readSetting(settings, 'responseStyleEnabled')) return null
  const preset = readSetting(settings, 'responseStylePreset')
  return preset === 'custom' ? readSetting(settings, 'responseStyleCustomInstructions').trim() || null : responseStyles[preset]
}
