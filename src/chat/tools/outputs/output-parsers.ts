import { parseWholeJson } from '../../../lib/whole-json'

// Reads the plain text that tools answer. Nothing here throws.

export type JsonDetection = { isJson: true; data: object } | { isJson: false; data: null }

/** Only objects and lists count: a bare number is no document. */
export function detectJsonOutput(output: unknown): JsonDetection {
  const text = typeof output === 'string' ? output.trim() : ''
  try {
    if (/^[[{]/.test(text)) return { isJson: true, data: parseWholeJson(text) as object }
  } catch {
    // The output only began like JSON.
  }
  return { isJson: false, data: null }
}

// ---- files

/** `isInfo`: a note of the tool, which does not stand in the file. */
export type ReadOutputLine = { lineNumber: number | null; text: string; isInfo: boolean }
export type ReadOutput = { type: 'file' | 'directory' | 'unknown'; lines: ReadOutputLine[] }

export function parseReadOutput(output: string): ReadOutput {
  const type = (/<type>(file|directory)<\/type>/i.exec(output)?.[1]?.toLowerCase() ?? 'unknown') as ReadOutput['type']
  // The file itself may hold a closing tag, so the last one counts. The note that there is more may stand behind it.
  const [, content = output, behind = ''] = /<content>(?:\r?\n)?(.*)<\/content>(.*)/is.exec(output) ?? []
  const body = content.replace(/\r?\n$/, '')
  const lines = body.split(/\r?\n/).map((line): ReadOutputLine => {
    const numbered = type === 'directory' ? null : /^(\d+):\s?(.*)$/s.exec(line)
    if (numbered) return { lineNumber: Number(numbered[1]), text: numbered[2]!, isInfo: false }
    return { lineNumber: null, text: line, isInfo: isNote(line) }
  })
  // Code in parentheses looks like a note. A note has no content behind it.
  const last = lines.findLast(({ lineNumber, text }) => lineNumber !== null && text.trim() !== '')
  if (last && isNote(last.text)) Object.assign(last, { lineNumber: null, isInfo: true })
  const isGap = ({ lineNumber, text }: ReadOutputLine, index: number) => {
    return lineNumber !== null && text.trim() === '' && (lines[index - 1]?.isInfo || lines[index + 1]?.isInfo)
  }
  const notes = filledLines(behind)
    .filter(isNote)
    .map((text) => ({ lineNumber: null, text, isInfo: true }))
  return { type, lines: [...lines.filter((line, index) => !isGap(line, index)), ...notes] }
}

function isNote(text: string): boolean {
  return /^\(.*\)$/s.test(text.trim()) || /\(\s*File has more lines\..*offset.*\)/i.test(text)
}

// ---- searches

export type GrepMatch = { lineNum: string; content: string }

/** `notes`: what the tool says beside its findings, such as that there are none, or more. */
type Findings = { count: number; notes: string[] }

export function parseGrepOutput(output: string): Findings & { files: [path: string, matches: GrepMatch[]][] } {
  const { lines, notes } = separateNotes(output)
  const files = new Map<string, GrepMatch[]>()
  for (const line of lines) {
    const [, path, lineNum = '', content = ''] = /^(.+?):(\d+):(.*)$/s.exec(line) ?? /^(.+?):()(.*)$/s.exec(line) ?? []
    if (path === undefined) continue
    if (!files.has(path)) files.set(path, [])
    if (lineNum || content) files.get(path)!.push({ lineNum, content })
  }
  return { count: lines.length, notes, files: [...files] }
}

export function parseGlobOutput(output: string): Findings & { folders: [path: string, names: string[]][] } {
  const { lines, notes } = separateNotes(output)
  const folders = new Map<string, string[]>()
  for (const path of lines) {
    const slash = path.lastIndexOf('/')
    const folder = slash > 0 ? path.slice(0, slash) : '/'
    if (!folders.has(folder)) folders.set(folder, [])
    folders.get(folder)!.push(path.slice(slash + 1))
  }
  return { count: lines.length, notes, folders: [...folders.keys()].sort().map((folder) => [folder, folders.get(folder)!.sort()]) }
}

function separateNotes(output: string): { lines: string[]; notes: string[] } {
  const all = filledLines(output)
  const isSearchNote = (line: string) => /^(?:No \w+ found\.?|\(.*\.\))$/.test(line)
  return { lines: all.filter((line) => !isSearchNote(line)), notes: all.filter(isSearchNote) }
}

function filledLines(output: string): string[] {
  return output.trim().split(/\r?\n/).filter(Boolean)
}

// ---- questions and subagents

/** Pairs of the form `"question"="answer"`, each on a line of its own or parted by commas. */
export function parseQuestionAnswers(output: string): { question: string; answer: string }[] {
  const pairs = output.matchAll(/"(.+?)"="(.*?)"(?=,\s*"|\n"|\.\s|\.?\s*$)/gs)
  return [...pairs].map(([, question = '', answer = '']) => ({ question, answer }))
}

const childSessionNote = /(?:^(?:task_id|session_?id):\s*|<(?:task|subagent)\b[^>]*\b(?:id|sessionID)=")(ses_\w+)/im

export function findChildSessionIdInOutput(output: string): string | undefined {
  return childSessionNote.exec(output)?.[1]
}

/** The report without what is wrapped around it for the agent. */
export function cleanSubagentOutput(output: string): string {
  return output
    .replace(/<task_metadata>.*?<\/task_metadata>/gs, '')
    .replace(/^(?:task_id|session_?id):\s*ses_\w+.*$/gim, '')
    .replace(/^<\/?(?:task|task_result|subagent)\b[^>]*>$/gm, '')
    .trim()
}
