import { createScanner, type Node, parseTree } from 'jsonc-parser'
import type { Step } from './differences'

// Edits a JSON text with comments in place. Whatever a step does not name stays as it was written, byte for byte; a comment
// behind a value on the same line goes with it, all others stay.

// The scanner's own constants exist only while compiling.
const comma = 5
const blanksAndComments = new Set([12, 13, 14, 15])

type Style = { indent: string; newLine: string }

export function editJson(text: string, steps: readonly Step[]): string {
  return steps.reduce(applyStep, parseText(text) ? text : withObject(text))
}

function parseText(text: string): Node | undefined {
  return parseTree(text, [], { allowTrailingComma: true })
}

/** The text may hold nothing, or only comments. */
function withObject(text: string): string {
  const { newLine } = styleOf(text)
  const comments = text.trimEnd()
  return `${comments && comments + newLine}{}${newLine}`
}

function applyStep(text: string, { path, value, isNew }: Step): string {
  const root = parseText(text)
  if (!root) throw new Error('The text holds no value.')
  const parent = path.slice(0, -1).reduce(childAt, root)
  const last = path.at(-1)
  if (last === undefined) return replaceNode(text, root, value)
  if (isNew) return insert(text, parent, last, value)
  return value === undefined ? remove(text, parent, indexOf(parent, last)) : replaceNode(text, childAt(parent, last), value)
}

export function renameMember(text: string, path: readonly string[], name: string): string {
  const root = parseText(text)
  const parent = root && path.slice(0, -1).reduce(childAt, root)
  const key = parent?.children?.[indexOf(parent, path.at(-1)!)]?.children?.[0]
  if (!key) throw new Error(`There is nothing at ${path.join('.')}.`)
  return splice(text, key.offset, endOf(key), JSON.stringify(name))
}

// ---- places

/** An object's member is a node of its own, with the key and the value. Of members with one name the last counts. */
function indexOf(parent: Node, key: string | number): number {
  const members = parent.children ?? []
  return typeof key === 'number' ? key : members.findLastIndex((member) => member.children?.[0]?.value === key)
}

function childAt(parent: Node, key: string | number): Node {
  const member = parent.children?.[indexOf(parent, key)]
  const child = typeof key === 'number' ? member : member?.children?.[1]
  if (!child) throw new Error(`There is nothing at ${key}.`)
  return child
}

const endOf = (node: Node) => node.offset + node.length

/** Where the comma behind `from` stands, null when there is none before `to`. */
function findComma(text: string, from: number, to: number): number | null {
  const scanner = createScanner(text)
  scanner.setPosition(from)
  let token: number = scanner.scan()
  while (blanksAndComments.has(token)) token = scanner.scan()
  const place = scanner.getTokenOffset()
  return token === comma && place < to ? place : null
}

/** The end of the line that goes on at `from`, or of what of it lies before `to`. Comments over several lines are passed. */
function endOfLine(text: string, from: number, to: number): number {
  const rest = /^(?:[ \t]|\/\*[^]*?\*\/)*(?:\/\/[^\r\n]*)?/.exec(text.slice(from, to))?.[0] ?? ''
  const end = from + rest.length
  return end === to || /[\r\n]/.test(text[end] ?? '\n') ? end : from
}

function startOfLine(text: string, offset: number): number {
  return text.lastIndexOf('\n', offset - 1) + 1
}

/** Nothing but blanks stands before it on its line. */
function beginsLine(text: string, offset: number): boolean {
  return text.slice(startOfLine(text, offset), offset).trim() === ''
}

function indentAt(text: string, offset: number): string {
  return /^[ \t]*/.exec(text.slice(startOfLine(text, offset)))?.[0] ?? ''
}

// ---- writing

function styleOf(text: string): Style {
  return { indent: /\n([ \t]+)\S/.exec(text)?.[1] ?? '  ', newLine: text.includes('\r\n') ? '\r\n' : '\n' }
}

/** A short list is easier to read on one line, such as a command. */
const longestLine = 80

/** `isOnOneLine`: as what is around it. */
function write(value: unknown, indent: string, style: Style, isOnOneLine = false): string {
  if (typeof value !== 'object' || value === null) return JSON.stringify(value)
  const isList = Array.isArray(value)
  const inner = indent + style.indent
  const members = Object.entries(value)
    .filter(([, item]) => item !== undefined)
    .map(([key, item]) => {
      return (isList ? '' : `${JSON.stringify(key)}: `) + write(item, inner, style, isOnOneLine)
    })
  const line = members.join(', ')
  const isShortList = isList && line.length <= longestLine && value.every((item) => typeof item !== 'object')
  if (isShortList || (isList && isOnOneLine)) return `[${line}]`
  if (members.length === 0) return '{}'
  if (isOnOneLine) return `{ ${line} }`
  const [open, close] = isList ? '[]' : '{}'
  return [open, members.map((member) => inner + member).join(`,${style.newLine}`), indent + close].join(style.newLine)
}

function splice(text: string, start: number, end: number, content: string): string {
  return text.slice(0, start) + content + text.slice(end)
}

function replaceNode(text: string, node: Node, value: unknown): string {
  return splice(text, node.offset, endOf(node), write(value, indentAt(text, node.offset), styleOf(text)))
}

function insert(text: string, parent: Node, key: string | number, value: unknown): string {
  const style = styleOf(text)
  const members = parent.children ?? []
  const index = typeof key === 'number' ? key : members.length
  const label = typeof key === 'number' ? '' : `${JSON.stringify(key)}: `
  const first = members[0]
  const close = endOf(parent) - 1
  if (!first) {
    const indent = indentAt(text, parent.offset)
    const kept = text.slice(parent.offset + 1, close).trimEnd()
    const member = style.indent + label + write(value, indent + style.indent, style)
    return splice(text, parent.offset + 1, close, [kept, member, ''].join(style.newLine + indent))
  }

  const isListed = beginsLine(text, first.offset)
  const indent = indentAt(text, first.offset)
  const member = label + write(value, indent, style, !isListed)
  const gap = isListed ? style.newLine + indent : ' '
  const previous = members[index - 1]
  if (!previous) return splice(text, first.offset, first.offset, `${member},${gap}`)

  const next = members[index]?.offset ?? close
  const separator = findComma(text, endOf(previous), next)
  if (separator !== null) {
    const place = isListed ? endOfLine(text, separator + 1, next) : separator + 1
    return splice(text, place, place, `${gap}${member},`)
  }
  const place = isListed ? endOfLine(text, endOf(previous), next) : endOf(previous)
  return splice(splice(text, place, place, gap + member), endOf(previous), endOf(previous), ',')
}

function remove(text: string, parent: Node, index: number): string {
  const members = parent.children ?? []
  const member = members[index]
  if (!member) throw new Error(`There is no member ${index}.`)
  const close = endOf(parent) - 1
  const besides = text.slice(parent.offset + 1, member.offset) + text.slice(endOf(member), close)
  if (besides.replace(',', '').trim() === '') return splice(text, parent.offset + 1, close, '')

  const separator = findComma(text, endOf(member), members[index + 1]?.offset ?? close)
  const end = separator === null ? endOf(member) : separator + 1
  const lineEnd = endOfLine(text, end, members[index + 1]?.offset ?? close)
  const isAlone = beginsLine(text, member.offset) && /[\r\n]/.test(text[lineEnd] ?? '')
  const rest = isAlone
    ? splice(text, startOfLine(text, member.offset), lineEnd + /^\r?\n/.exec(text.slice(lineEnd))![0].length, '')
    : separator === null
      ? splice(text, text.slice(0, member.offset).search(/[ \t]*$/), end, '')
      : splice(text, member.offset, end + /^[ \t]*/.exec(text.slice(end))![0].length, '')

  // The last member has no comma, so the one before it needs none any more.
  const previous = members[index - 1]
  const leftOver = previous && separator === null ? findComma(text, endOf(previous), member.offset) : null
  return leftOver === null ? rest : splice(rest, leftOver, leftOver + 1, '')
}
