import type { CellMetrics } from './cell-metrics'

// Lines, blocks and dots are drawn instead of written: a font leaves gaps between them, and frames fall apart.

type Box = { x: number; y: number; width: number; height: number }

/** How heavy the lines up, down, left and right are, for U+2500 and on: 0 none, 1 light, 2 heavy, 3 double. */
const lineWeights = [
  '0011 0022 1100 2200 0011 0022 1100 2200 0011 0022 1100 2200 0101 0102 0201 0202',
  '0110 0120 0210 0220 1001 1002 2001 2002 1010 1020 2010 2020 1101 1102 2101 1201',
  '2201 2102 1202 2202 1110 1120 2110 1210 2210 2120 1220 2220 0111 0121 0112 0122',
  '0211 0221 0212 0222 1011 1021 1012 1022 2011 2021 2012 2022 1111 1121 1112 1122',
  '2111 1211 2211 2121 2112 1221 1212 2122 1222 2221 2212 2222 0011 0022 1100 2200',
  '0033 3300 0103 0301 0303 0130 0310 0330 1003 3001 3003 1030 3010 3030 1103 3301',
  '3303 1130 3310 3330 0133 0311 0333 1033 3011 3033 1133 3311 3333 0000 0000 0000',
  '0000 0000 0000 0000 0010 1000 0001 0100 0020 2000 0002 0200 0012 1200 0021 2100',
]
  .join(' ')
  .split(' ')

const dashCounts = new Map([
  ...[0x2504, 0x2505, 0x2506, 0x2507].map((code): [number, number] => [code, 3]),
  ...[0x2508, 0x2509, 0x250a, 0x250b].map((code): [number, number] => [code, 4]),
  ...[0x254c, 0x254d, 0x254e, 0x254f].map((code): [number, number] => [code, 2]),
])

const shades = new Map([
  [0x2591, 0.25],
  [0x2592, 0.5],
  [0x2593, 0.75],
])

/** The quarters of the cell that U+2596 to U+259F fill: upper left, upper right, lower left, lower right. */
const quarters = ['0010', '0001', '1000', '1011', '1001', '1110', '1101', '0100', '0110', '0111']

const heavy = 2
const double = 3

/** Lines from another corner of Unicode, "⎯", "⏐", "⎾" and "⎿". Test runners and agents draw with them, and many fonts lack them. */
const sameLines = new Map([
  [0x23af, 0x2500],
  [0x23d0, 0x2502],
  [0x23be, 0x250c],
  [0x23bf, 0x2514],
])

export function isBoxGlyph(text: string): boolean {
  const code = text.charCodeAt(0)
  if (text.length > 1) return false
  if (code < 0x2500) return sameLines.has(code)
  return code <= 0x259f || (code >= 0x2800 && code <= 0x28ff) || (code >= 0xe0b0 && code <= 0xe0b3)
}

/** Draws in the colour that is set for filling and for lines. */
export function drawBoxGlyph(context: CanvasRenderingContext2D, text: string, x: number, y: number, cell: CellMetrics): void {
  const character = text.charCodeAt(0)
  const code = sameLines.get(character) ?? character
  // The edges fall on the same pixels as the neighbours'.
  const left = Math.round(x)
  const box = { x: left, y, width: Math.round(x + cell.width) - left, height: cell.height }
  if (code >= 0xe0b0) drawArrowHead(context, code - 0xe0b0, box)
  else if (code >= 0x2800) drawDots(context, code - 0x2800, box)
  else if (code >= 0x2580) drawBlock(context, code, box)
  else if (code >= 0x256d && code <= 0x2570) drawCorner(context, code, box)
  else if (code >= 0x2571 && code <= 0x2573) drawDiagonals(context, code, box)
  else drawLines(context, code, box)
}

// ---- blocks and dots

function drawBlock(context: CanvasRenderingContext2D, code: number, box: Box): void {
  const shade = shades.get(code)
  if (shade !== undefined) {
    context.save()
    context.globalAlpha = shade
    context.fillRect(box.x, box.y, box.width, box.height)
    context.restore()
    return
  }
  for (const [x, y, width, height] of blockParts(code)) {
    const left = Math.round(box.x + x * box.width)
    const top = Math.round(box.y + y * box.height)
    const right = Math.round(box.x + (x + width) * box.width)
    const bottom = Math.round(box.y + (y + height) * box.height)
    context.fillRect(left, top, Math.max(1, right - left), Math.max(1, bottom - top))
  }
}

/** In parts of the cell: x, y, width and height. */
function blockParts(code: number): [number, number, number, number][] {
  if (code === 0x2580) return [[0, 0, 1, 0.5]]
  if (code <= 0x2588) return [[0, 1 - (code - 0x2580) / 8, 1, (code - 0x2580) / 8]]
  if (code <= 0x258f) return [[0, 0, (0x2590 - code) / 8, 1]]
  if (code === 0x2590) return [[0.5, 0, 0.5, 1]]
  if (code === 0x2594) return [[0, 0, 1, 1 / 8]]
  if (code === 0x2595) return [[7 / 8, 0, 1 / 8, 1]]
  const filled = quarters[code - 0x2596] ?? ''
  return [...filled].flatMap((isFilled, index): [number, number, number, number][] =>
    isFilled === '1' ? [[(index % 2) / 2, index < 2 ? 0 : 0.5, 0.5, 0.5]] : [],
  )
}

/** Each bit is a dot, counted down the left column, then the right one; the lowest two came later. */
const dotPlaces = [
  [0, 0],
  [0, 1],
  [0, 2],
  [1, 0],
  [1, 1],
  [1, 2],
  [0, 3],
  [1, 3],
] as const

function drawDots(context: CanvasRenderingContext2D, bits: number, { x, y, width, height }: Box): void {
  const size = Math.max(1, Math.round(Math.min(width / 4, height / 8)))
  dotPlaces.forEach(([column, row], index) => {
    if (!(bits & (1 << index))) return
    const centerX = x + (width * (column * 2 + 1)) / 4
    const centerY = y + (height * (row * 2 + 1)) / 8
    context.fillRect(Math.round(centerX - size / 2), Math.round(centerY - size / 2), size, size)
  })
}

/** The separators of prompts: filled and open, to the right and to the left. */
function drawArrowHead(context: CanvasRenderingContext2D, kind: number, { x, y, width, height }: Box): void {
  const [base, tip] = kind < 2 ? [x, x + width] : [x + width, x]
  context.beginPath()
  context.moveTo(base, y)
  context.lineTo(tip, y + height / 2)
  context.lineTo(base, y + height)
  if (kind % 2 === 0) return context.fill()
  context.lineWidth = lineMeasures({ x, y, width, height }).stroke
  context.stroke()
}

// ---- lines

function lineMeasures({ x, y, width, height }: Box) {
  const stroke = Math.max(1, Math.round(Math.min(width, height) / 8))
  return { stroke, gap: Math.max(2, stroke * 2), centerX: x + Math.floor(width / 2), centerY: y + Math.floor(height / 2) }
}

function drawLines(context: CanvasRenderingContext2D, code: number, box: Box): void {
  const [up = 0, down = 0, left = 0, right = 0] = [...(lineWeights[code - 0x2500] ?? '')].map(Number)
  const dashes = dashCounts.get(code)
  if (dashes !== undefined) {
    drawDashes(context, dashes, left || up, left !== 0, box)
    return
  }
  drawArms(context, box, true, [left, right], [up, down])
  drawArms(context, box, false, [up, down], [left, right])
}

/** Draws the two lines of one direction from the edges to where they meet what crosses them. */
function drawArms(
  context: CanvasRenderingContext2D,
  box: Box,
  isHorizontal: boolean,
  arms: [number, number],
  crossing: [number, number],
): void {
  const { stroke, gap, centerX, centerY } = lineMeasures(box)
  const [start, length, along, across] = isHorizontal ? [box.x, box.width, centerX, centerY] : [box.y, box.height, centerY, centerX]
  const thickness = (weight: number) => (weight === heavy ? stroke * 2 : stroke)
  const crossingThickness = Math.max(...crossing.map(thickness))
  const isCrossedByTwo = crossing.includes(double)

  arms.forEach((weight, index) => {
    if (weight === 0) return
    const isFirst = index === 0
    /** `reach` is how far behind the crossing's middle the line ends; less than 0 ends before it. */
    const draw = (offset: number, thick: number, reach: number) => {
      const half = isFirst ? Math.ceil(crossingThickness / 2) : Math.floor(crossingThickness / 2)
      const inner = isFirst ? along + reach + half : along - reach - half
      const from = isFirst ? start : inner
      const size = (isFirst ? inner : start + length) - from
      const side = across + offset - Math.floor(thick / 2)
      if (isHorizontal) context.fillRect(from, side, size, thick)
      else context.fillRect(side, from, thick, size)
    }
    if (weight === double) {
      // The line on a side where a double line leaves ends there; the other one goes round the corner.
      const reach = (side: number) => (!isCrossedByTwo ? 0 : side === double ? -gap : gap)
      draw(-gap, stroke, reach(crossing[0]))
      draw(gap, stroke, reach(crossing[1]))
    } else {
      const goesOn = arms[1 - index] !== 0
      const endsAtFirst = crossing[0] !== 0 && crossing[1] !== 0
      draw(0, thickness(weight), !isCrossedByTwo || goesOn ? 0 : endsAtFirst ? -gap : gap)
    }
  })
}

function drawDashes(context: CanvasRenderingContext2D, count: number, weight: number, isHorizontal: boolean, box: Box): void {
  const { stroke, centerX, centerY } = lineMeasures(box)
  const thick = weight === heavy ? stroke * 2 : stroke
  const step = (isHorizontal ? box.width : box.height) / count
  const length = Math.max(1, Math.round(step * 0.6))
  for (let index = 0; index < count; index += 1) {
    const start = Math.round((isHorizontal ? box.x : box.y) + step * index + (step - length) / 2)
    if (isHorizontal) context.fillRect(start, centerY - Math.floor(thick / 2), length, thick)
    else context.fillRect(centerX - Math.floor(thick / 2), start, thick, length)
  }
}

function strokeThinly(context: CanvasRenderingContext2D, box: Box, draw: (centerX: number, centerY: number) => void): void {
  const { stroke, centerX, centerY } = lineMeasures(box)
  // A line with an odd width is sharp when it runs through the middle of a pixel.
  const shift = stroke % 2 === 1 ? 0.5 : 0
  context.lineWidth = stroke
  context.beginPath()
  draw(centerX + shift, centerY + shift)
  context.stroke()
}

function drawCorner(context: CanvasRenderingContext2D, code: number, box: Box): void {
  strokeThinly(context, box, (centerX, centerY) => {
    const horizontal = code === 0x256d || code === 0x2570 ? box.x + box.width : box.x
    const vertical = code === 0x256d || code === 0x256e ? box.y + box.height : box.y
    const radius = Math.min(Math.abs(horizontal - centerX), Math.abs(vertical - centerY))
    context.moveTo(horizontal, centerY)
    context.lineTo(centerX + Math.sign(horizontal - centerX) * radius, centerY)
    context.quadraticCurveTo(centerX, centerY, centerX, centerY + Math.sign(vertical - centerY) * radius)
    context.lineTo(centerX, vertical)
  })
}

function drawDiagonals(context: CanvasRenderingContext2D, code: number, box: Box): void {
  strokeThinly(context, box, () => {
    if (code !== 0x2572) {
      context.moveTo(box.x + box.width, box.y)
      context.lineTo(box.x, box.y + box.height)
    }
    if (code !== 0x2571) {
      context.moveTo(box.x, box.y)
      context.lineTo(box.x + box.width, box.y + box.height)
    }
  })
}
