import { Document, isCollection, isMap, isScalar, isSeq, type Pair, parseDocument, type ToStringOptions, type YAMLMap } from 'yaml'
import { isRecord } from '../../../src/lib/is-record'
import { type Step, stepsBetween, type Values } from './differences'

/**
 * Gives the fields of a YAML text other values; undefined takes a field away. All other fields stay as they were written,
 * byte for byte, and so do all comments.
 */
export function editYaml(source: string, changes: Values): string {
  const newLine = source.includes('\r\n') ? '\r\n' : '\n'
  return Object.entries(changes).reduce((text, [key, value]) => {
    const fields = parseDocument(text).contents
    if (fields && (!isMap(fields) || fields.flow)) throw new Error('The fields do not stand one below the other.')
    const field = isMap(fields) ? findField(fields, key) : undefined
    if (field) return changeField(text, field, value, newLine)
    if (value === undefined) return text
    const start = text === '' || text.endsWith('\n') ? text : text + newLine
    return start + writeField(new Document({ [key]: value }), newLine)
  }, source)
}

function findField(fields: YAMLMap, key: string): Pair | undefined {
  return fields.items.find((item) => isScalar(item.key) && item.key.value === key)
}

function changeField(text: string, field: Pair, value: unknown, newLine: string): string {
  const [start, keyEnd] = rangeOf(field.key)
  const [, valueEnd, end] = field.value ? rangeOf(field.value) : [0, keyEnd, keyEnd]
  if (value === undefined) {
    const lineEnd = text.indexOf('\n', end - 1) + 1
    return text.slice(0, start) + text.slice(text[end - 1] === '\n' ? end : lineEnd || text.length)
  }
  const before = (field.value as { toJSON(): unknown } | null)?.toJSON()
  const steps = stepsBetween(before, value)
  if (steps.length === 0) return text

  // Written by itself, without the comments around it: they stand in the text already.
  const alone = new Document({})
  const copy = field.clone() as Pair
  Object.assign(copy.key as object, { commentBefore: undefined, spaceBefore: undefined })
  if (end > valueEnd && copy.value) Object.assign(copy.value, { comment: undefined })
  ;(alone.contents as unknown as YAMLMap).items.push(copy)
  const key = (field.key as { value: string }).value
  for (const { path, ...step } of steps) applyStep(alone, { ...step, path: [key, ...path] })
  // A comment behind the value would become a line of a text that stands below its key.
  const isCommented = /^[ \t]*#/.test(text.slice(valueEnd))
  const written = writeField(alone, newLine, { blockQuote: !isCommented })
  return text.slice(0, start) + (text[valueEnd - 1] === '\n' ? written : written.trimEnd()) + text.slice(valueEnd)
}

function rangeOf(node: unknown): [start: number, valueEnd: number, nodeEnd: number] {
  return (node as { range: [number, number, number] }).range
}

function applyStep(document: Document, { path, value, isNew }: Step): void {
  const parent = document.getIn(path.slice(0, -1), true)
  if (isNew && isSeq(parent)) {
    const entry = document.createNode(value)
    // A new entry is written the way the others are.
    const [other] = parent.items
    if (isCollection(entry) && isCollection(other)) entry.flow = other.flow
    parent.items.splice(Number(path.at(-1)), 0, entry)
  } else if (value === undefined) document.deleteIn(path)
  else document.setIn(path, isRecord(value) || Array.isArray(value) ? document.createNode(value) : value)
}

function writeField(document: Document, newLine: string, form: ToStringOptions = {}): string {
  return document.toString({ lineWidth: 0, ...form }).replaceAll('\n', newLine)
}
