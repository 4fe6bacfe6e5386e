/*
 * Builds short SVG texts whose parts repeat one another, and checks which of them count as
 * endless. The first table expects true, the second false. The second also has long texts that
 * never close a tag or a name, which a search that starts over at each letter would take very long
 * to read.
 */
import { expect, test } from 'vitest'
import { isEndlessDrawing } from './endless-drawing'

const drawing = (content: string, start = '') => `<?xml version="1.0"?>${start}<svg xmlns="http://www.w3.org/2000/svg">${content}</svg>`

/** Each part draws the one before it ten times. */
function repeat(levels: number, write: (name: string, repeated: string) => string, nameOf = (level: number) => `a${level}`): string {
  // Part 0 is a circle and part n names part n - 1. With ten uses in each, 3 levels draw 1000
  // circles and 8 levels 100 million.
  const parts = Array.from({ length: levels }, (_, level) => write(nameOf(level + 1), nameOf(level)))
  return `<g id="${nameOf(0)}"><circle r="5"/></g>${parts.join('')}<use href="#${nameOf(levels)}"/>`
}
const group = (name: string, repeated: string) => `<g id="${name}">${`<use xlink:href="#${repeated}"/>`.repeat(10)}</g>`

// Names count only up to the first blank or bracket, so with odd letters all parts are called "a"
// and name themselves, which makes their size infinite.
test.each<[string, string]>([
  ['groups', drawing(repeat(8, group))],
  [
    'patterns',
    drawing(repeat(8, (name, repeated) => `<pattern id='${name}'>${`<rect style="fill: url(#${repeated})"/>`.repeat(10)}</pattern>`)),
  ],
  ['names with odd letters', drawing(repeat(8, group, (level) => `a (${level})`))],
  ['names in another writing', drawing(repeat(8, (name, repeated) => group(name, repeated).replaceAll('"#a', '"&#35;%61')))],
  [
    'a part that also names itself',
    drawing(repeat(8, (name, repeated) => group(name, repeated).replace('</g>', `<use href="#${name}"/></g>`))),
  ],
  ['names that stand for parts', drawing('&b;', '<!DOCTYPE svg [<!ENTITY b "<use href=\'#a\'/>">]>')],
])('tells endless drawings: %s', (_name, text) => {
  expect(isEndlessDrawing(text)).toBe(true)
})

// The many shapes stay just below the limit: each path counts 2, itself and the name it uses,
// which makes 100,002 with the root and the svg, against 50,022 tags + 50,000.
test.each<[string, string]>([
  ['a few repeated parts', drawing(repeat(3, group))],
  [
    'many shapes in the same colours',
    drawing(`<linearGradient id="fff">${'<stop/>'.repeat(20)}</linearGradient>${'<path fill="url(#fff)" d="M0 0"/>'.repeat(50_000)}`),
  ],
  ['a group called like its colour', drawing('<g id="fff" inkscape:label="#fff" fill="#fff" style="stroke:#fff"><path/></g>')],
  ['addresses with names', drawing('<g id="Layer (1)"/>', '<!DOCTYPE svg [<!ENTITY ns "http://www.w3.org/1999/02/22-rdf-syntax-ns#">]>')],
  ['no end of a tag', '<svg "'.repeat(100_000)],
  ['no end of a name', `<svg ${' id'.repeat(300_000)}${' '.repeat(300_000)}>`],
])('leaves others alone: %s', (_name, text) => {
  expect(isEndlessDrawing(text)).toBe(false)
})
