import type { createTailwindMerge } from 'tailwind-merge'

// Which utilities are for the same thing. `tailwind-merge` brings such a table, but of everything that there is: it would be a
// good part of the first screen's script. A test compares the two for every utility that is written in `src/`.

type Config = ReturnType<Parameters<typeof createTailwindMerge>[0]>
type Groups = Config['classGroups']

const any = () => true
const isLength = (value: string) => /^(\d+(\.\d+)?$|\[(length:|[\d.]+(px|rem|em|%)))/.test(value)

/** What these are for is their name, whatever value follows it: `px-3`, `rounded`, `rounded-lg`. */
const named = words(`p px py ps pe pt pr pb pl m mx my ms me mt mr mb ml gap gap-x gap-y space-x space-y size w h min-w min-h max-w
  max-h basis grow shrink flex items self justify justify-items place-items place-content place-self order col row col-start col-end
  row-start row-end grid-cols grid-rows auto-rows auto-cols inset inset-x inset-y start end top right bottom left z align object list
  overflow overflow-x overflow-y overscroll overscroll-x overscroll-y scroll-m scroll-my scroll-mt scroll-mb scroll-p scroll-px
  scroll-py scroll-pt scroll-pb leading tracking whitespace break break-inside wrap line-clamp decoration underline-offset bg fill opacity shadow
  rounded rounded-s rounded-e rounded-t rounded-r rounded-b rounded-l rounded-ss rounded-se rounded-es rounded-ee border-spacing
  outline-offset divide-x divide-y brightness blur invert origin rotate scale scale-x scale-y translate translate-x translate-y
  transition duration ease delay animate will-change cursor touch select pointer-events resize appearance field-sizing`)

const sides = words('x y s e t r b l')

const classGroups: Groups = {
  ...Object.fromEntries(named.map((name) => [name, [{ [name]: ['', any] }]])),
  display: words('block inline-block inline flex inline-flex grid inline-grid table table-row table-cell flow-root contents hidden'),
  position: words('static fixed absolute relative sticky'),
  visibility: words('visible invisible collapse'),
  'sr-only': ['sr-only'],
  'not-sr-only': ['not-sr-only'],
  'flex-direction': [{ flex: words('row row-reverse col col-reverse') }],
  'flex-wrap': [{ flex: words('wrap nowrap') }],
  'touch-x': ['touch-pan-x'],
  'touch-y': ['touch-pan-y'],
  // The names of our own theme are among them: else "text-meta" would count as a colour, like "text-muted-foreground".
  'text-size': [{ text: [...words('title ui-header ui ui-label meta micro code markdown'), isLength] }],
  'text-align': [{ text: words('start end left right center') }],
  'text-wrap': [{ text: words('wrap nowrap balance pretty') }],
  'text-overflow': [{ text: words('ellipsis clip') }],
  'text-color': [{ text: [any] }],
  'text-transform': words('uppercase lowercase capitalize normal-case'),
  'text-decoration': words('underline no-underline line-through'),
  truncate: ['truncate'],
  'font-style': words('italic not-italic'),
  'font-weight': [{ font: words('normal medium semibold bold') }],
  'font-family': [{ font: [any] }],
  'border-collapse': [{ border: words('collapse separate') }],
  'divide-color': [{ divide: [any] }],
  'ring-inset': ['ring-inset'],
  ...Object.assign({}, ...['border', 'outline', 'ring', 'inset-ring', ...sides.map((side) => `border-${side}`)].map(lineGroups)),
}

/** `border` and `border-2` are its width, `border-dashed` its style, and anything else its colour. */
function lineGroups(name: string): Groups {
  return {
    [`${name}-width`]: [{ [name]: ['', isLength] }],
    [`${name}-style`]: [{ [name]: words('solid dashed dotted double hidden none') }],
    [`${name}-color`]: [{ [name]: [any] }],
  }
}

/** A later class of the first group takes away those of the others as well. */
const conflictingClassGroups: Config['conflictingClassGroups'] = {
  ...Object.assign({}, ...['p', 'm', 'scroll-p', 'scroll-m'].map(spaceConflicts)),
  gap: words('gap-x gap-y'),
  size: words('w h'),
  inset: words('inset-x inset-y start end top right bottom left'),
  'inset-x': words('start end right left'),
  'inset-y': words('top bottom'),
  flex: words('basis grow shrink'),
  'place-items': words('items justify-items'),
  overflow: words('overflow-x overflow-y'),
  overscroll: words('overscroll-x overscroll-y'),
  rounded: named.filter((name) => name.startsWith('rounded-')),
  'rounded-s': words('rounded-ss rounded-es'),
  'rounded-e': words('rounded-se rounded-ee'),
  'border-width': sides.map((side) => `border-${side}-width`),
  'border-color': sides.map((side) => `border-${side}-color`),
  touch: words('touch-x touch-y'),
  'touch-x': ['touch'],
  'touch-y': ['touch'],
  'text-size': ['leading'],
  'line-clamp': words('display overflow'),
  truncate: words('text-overflow overflow overflow-x overflow-y whitespace'),
  'not-sr-only': ['sr-only'],
  'sr-only': [
    'not-sr-only',
    'position',
    'size',
    'w',
    'h',
    'p',
    'm',
    ...sides.flatMap((side) => [`p${side}`, `m${side}`]),
    ...words('overflow overflow-x overflow-y whitespace'),
  ],
}

function spaceConflicts(name: string): Record<string, string[]> {
  const across = words('s e r l').map((side) => name + side)
  const along = words('t b').map((side) => name + side)
  return { [name]: [`${name}x`, `${name}y`, ...across, ...along], [`${name}x`]: across, [`${name}y`]: along }
}

function words(text: string): string[] {
  return text.split(/\s+/)
}

export const utilities: Config = {
  cacheSize: 500,
  theme: {},
  classGroups,
  conflictingClassGroups,
  conflictingClassGroupModifiers: {},
  orderSensitiveModifiers: words('* ** after before file first-letter first-line marker placeholder selection'),
}
