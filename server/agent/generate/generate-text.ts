import { titleOf } from '../sessions/title'
import { findWantedShape, type Shape } from './wanted-shape'

/**
 * Answers a one-off prompt. There is no language model behind this agent, so the answer is put together from what the
 * prompt itself says: its files and its sentences.
 */
export function generateText(prompt: string): string {
  const material = readMaterial(prompt)
  const shape = findWantedShape(prompt)
  if (shape) return JSON.stringify(fill('', shape, material))
  return /\b(title|headline)\b/i.test(prompt.slice(0, 600)) ? headline(material) : summary(material)
}

type Material = {
  files: { path: string; isNew: boolean }[]
  text: string
  /** Words in brackets. Whoever tries something out writes "[stuck]" where the question has that among its answers. */
  chosen: string[]
}

/** How work looks that led nowhere: calls that failed, and what the agent says then (runs/). */
const failure = /^Agent: \[\w+: error\]|\bI cannot (?:answer|go on)\b|\bended with exit code (?!0\b)/m

function readMaterial(prompt: string): Material {
  const files = new Map<string, boolean>()
  for (const [, path = ''] of prompt.matchAll(/^- ([^\s:]*[^\s:/.][/.][^\s:]+)$/gm)) files.set(path, false)
  for (const [, before, path = ''] of prompt.matchAll(/^--- (\S+).*\n\+\+\+ b\/(.+)$/gm)) files.set(path, before === '/dev/null')
  // What the prompt is about stands behind its instructions. A line before a paragraph is a part of it.
  const about = prompt.split(/\n(?:-{3,}\n|[^\n]{3,80}:\n(?=\S))/).at(-1) ?? prompt
  const chosen = [...(failure.test(prompt) ? ['stuck'] : []), ...Array.from(prompt.matchAll(/\[(\w+)\]/g), ([, word = '']) => word)]
  return { files: Array.from(files, ([path, isNew]) => ({ path, isNew })), text: about.trim(), chosen }
}

function headline({ files, text }: Material): string {
  const [first, second] = files
  if (!first) return titleOf(text) ?? 'Untitled'
  const verb = files.every((file) => file.isNew) ? 'Add' : 'Update'
  if (files.length === 1) return `${verb} ${nameOf(first.path)}`
  if (files.length === 2 && second) return `${verb} ${nameOf(first.path)} and ${nameOf(second.path)}`
  return `${verb} ${files.length} files${commonFolder(files.map((file) => file.path))}`
}

function summary({ files, text }: Omit<Material, 'chosen'>): string {
  if (files.length > 0)
    return points({ files, text })
      .map((point) => `- ${point}`)
      .join('\n')
  const plain = withoutMarks(text).replace(/\s+/g, ' ').trim()
  const sentences = plain.match(/[^.!?]+[.!?]*/g) ?? []
  return sentences.slice(0, 3).join('').trim().slice(0, 600) || 'There is nothing to summarise.'
}

/** The first sentence that is neither quoted nor only leads to what follows it. */
function recap(text: string): string {
  const lines = withoutMarks(text.replace(/^\s*>.*$/gm, ''))
    .split('\n')
    .map((line) => line.trim())
  return (lines.find((line) => line && !line.endsWith(':')) ?? '').split(/(?<=[.!?])\s/)[0]!
}

/** Where a summary is shown, nothing draws Markdown. */
function withoutMarks(text: string): string {
  return text.replace(/```[\s\S]*?(```|$)|<\/?[a-z][^>]*>/g, ' ').replace(/^[ \t>]*(?:[-*+]|#+)[ \t]+|\*\*|`/gm, '')
}

function points({ files, text }: Omit<Material, 'chosen'>): string[] {
  if (files.length === 0) return [summary({ files, text })]
  return files.slice(0, 8).map((file) => `${file.isNew ? 'Add' : 'Change'} ${file.path}`)
}

/** Whoever takes one up must get more than a word of regret (runs/requests.ts). */
export const suggestions = ['Show me the files', 'Run git status', 'Search for README', 'Run git log --oneline']

function fill(key: string, shape: Shape, material: Material): unknown {
  switch (shape.kind) {
    case 'object':
      return Object.fromEntries(Object.entries(shape.fields).map(([name, field]) => [name, fill(name, field, material)]))
    case 'list':
      return shape.item.kind === 'text' ? points(material) : [fill(key, shape.item, material)]
    case 'choice':
      return material.chosen.findLast((word) => shape.options.includes(word)) ?? shape.options[0]
    case 'boolean':
      return false
    case 'number':
      return 0
    case 'text':
      if (key === 'recap') return recap(material.text)
      // Where the work towards a goal stands: what the agent said last.
      if (key === 'note') return recap(material.text.split(/^Agent: /m).at(-1)!)
      if (key === 'missing') return ''
      if (key === 'suggestion') return suggestions[material.text.length % suggestions.length]
      return /subject|title|label|name|headline/i.test(key) ? headline(material) : summary(material)
  }
}

function nameOf(path: string): string {
  return path.slice(path.lastIndexOf('/') + 1)
}

function commonFolder(paths: string[]): string {
  const folders = paths.map((path) => path.split('/').slice(0, -1))
  const shared = (folders[0] ?? []).filter((_part, depth, first) => {
    const begin = first.slice(0, depth + 1).join('/')
    return folders.every((parts) => parts.slice(0, depth + 1).join('/') === begin)
  })
  return shared.length > 0 ? ` in ${shared.join('/')}` : ''
}
