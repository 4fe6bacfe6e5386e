/*
 * Turns what a page reports as marked into bounded data, and that data into plain text for an
 * agent. The schema comes first: it rejects wrong types and shortens long texts and lists, so the
 * description can rely on the parsed shape. The text is built as blocks, a header followed by
 * elements, regions and drawings, in which falsy entries stand for lines to leave out.
 */
import { z } from 'zod'
import { pictureLine } from '../../chat/context/page-picture'

// Marks come from the page, which could send anything. What is too long is cut: a person has worked on the rest.

const cut = (longest: number) => z.string().transform((value) => value.slice(0, longest))
/**
 * The entries are checked before the list is cut, so a malformed one beyond the limit still fails
 * the whole parse.
 */
const first = <Entry extends z.ZodType>(most: number, entry: Entry) => z.array(entry).transform((entries) => entries.slice(0, most))
const text = cut(2_000)
/**
 * Values are cut to 2,000 characters and the first 40 pairs stay; the names keep their length.
 */
const pairs = z.record(z.string(), text).transform((all) => Object.fromEntries(Object.entries(all).slice(0, 40)))
const box = z.object({ x: z.number(), y: z.number(), width: z.number(), height: z.number() })
const markedElement = z.object({
  tag: text,
  text,
  selector: text,
  path: text,
  ancestry: first(8, text),
  attributes: pairs,
  styles: pairs,
  bounds: box,
})

/** What somebody has marked on a page. Places are those of its window. */
export const pageMarks = z.object({
  pageUrl: text,
  pageTitle: text,
  viewport: z.object({ width: z.number().positive(), height: z.number().positive() }),
  devicePixelRatio: z.number().positive(),
  comment: cut(100_000),
  elements: first(100, markedElement),
  regions: first(100, box),
  strokes: first(200, first(10_000, z.object({ x: z.number(), y: z.number() }))),
})
export type PageMarks = z.output<typeof pageMarks>
type Box = z.output<typeof box>

const writeBox = ({ x, y, width, height }: Box) => `x=${x}, y=${y}, width=${width}, height=${height}`
const writePairs = (pairs: Record<string, string>, write: (name: string, value: string) => string, between: string) =>
  Object.entries(pairs)
    .map(([name, value]) => write(name, value))
    .join(between)

/** For the agent, which may also look at the picture. */
export function describeMarks(marks: PageMarks, { intro, hasPicture }: { intro: string; hasPicture: boolean }): string {
  const { pageUrl, pageTitle, viewport, devicePixelRatio, comment, elements, regions, strokes } = marks
  // Closing dots and colons of the intro give way to one colon: "On the page." becomes "On the
  // page:". A URL without a title takes the title's place and gets no line of its own.
  const lines = [
    `${intro.replace(/[.:]+$/, '')}:`,
    `Page: ${pageTitle || pageUrl || 'browser'}`,
    pageTitle && pageUrl && `URL: ${pageUrl}`,
    `Viewport: ${viewport.width}x${viewport.height}, DPR ${devicePixelRatio}`,
    pictureLine(hasPicture),
    comment && `Comment: ${comment}`,
  ]
  const described = elements.map((element, index) => [
    `Element ${index + 1}: ${element.tag}`,
    element.text && `- Text: ${element.text}`,
    `- Selector: ${element.selector}`,
    `- Path: ${element.path}`,
    // Names that stand in the code as they are.
    element.ancestry.length > 0 && `- Ancestry: ${element.ancestry.join(' > ')}`,
    Object.keys(element.attributes).length > 0 &&
      `- Attributes: ${writePairs(element.attributes, (name, value) => `${name}="${value}"`, ' ')}`,
    `- Bounds: ${writeBox(element.bounds)}`,
    `- Styles: ${writePairs(element.styles, (name, value) => `${name}=${value}`, '; ')}`,
  ])
  const places = [
    regions.map((region, index) => `Region ${index + 1}: ${writeBox(region)}`),
    strokes.map((points, index) => {
      const [xs, ys] = [points.map(({ x }) => x), points.map(({ y }) => y)]
      const [x, y] = [Math.min(...xs), Math.min(...ys)]
      // The smallest box around the points: (5, 6) and (9, 4) give x=5, y=4, width=4, height=2.
      // Spreading the coordinates into arguments relies on the schema's limit of 10,000 points,
      // since engines bound the number of arguments.
      return `Drawing ${index + 1}: ${writeBox({ x, y, width: Math.max(...xs) - x, height: Math.max(...ys) - y })}`
    }),
  ]
  // The first filter drops absent lines and the second whole blocks, so a page without regions
  // gets no stray blank lines.
  return [lines, ...described, ...places]
    .map((part) => part.filter(Boolean).join('\n'))
    .filter(Boolean)
    .join('\n\n')
}
