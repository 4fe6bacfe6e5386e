// The colour toolkit. It reads hex colours, rgb(...) and rgba(...); any other text is a colour it can't compute with,
// and comes back from every function as it went in.

export type RgbaColor = { r: number; g: number; b: number; a: number }
type OpaqueColor = Omit<RgbaColor, 'a'>
export type OklabColor = { l: number; a: number; b: number }

const black: RgbaColor = { r: 0, g: 0, b: 0, a: 1 }
const white: RgbaColor = { r: 255, g: 255, b: 255, a: 1 }

/** What text must reach against what lies behind it (WCAG 2, level AA). */
export const readableContrast = 4.5

// ---- reading and writing

const hexForm = /^#(?:[\da-f]{3,4}|[\da-f]{6}|[\da-f]{8})$/i
const rgbForm = /^rgba?\(\s*([\d.]+)(?:\s*,\s*|\s+)([\d.]+)(?:\s*,\s*|\s+)([\d.]+)(?:\s*[,/]\s*([\d.]+))?\s*\)$/i

export function parseColor(text: string): RgbaColor | null {
  const trimmed = text.trim()
  if (hexForm.test(trimmed)) return parseHex(trimmed.slice(1))
  const match = rgbForm.exec(trimmed)
  if (!match) return null
  const [r = NaN, g = NaN, b = NaN, a = NaN] = [match[1], match[2], match[3], match[4] ?? '1'].map(Number)
  const isInRange = [r, g, b].every((channel) => channel >= 0 && channel <= 255) && a >= 0 && a <= 1
  return isInRange ? { r, g, b, a } : null
}

function parseHex(digits: string): RgbaColor {
  const long = digits.length <= 4 ? digits.replace(/./g, '$&$&') : digits
  const byte = (index: number) => parseInt(long.slice(index * 2, index * 2 + 2), 16)
  return { r: byte(0), g: byte(1), b: byte(2), a: long.length === 8 ? byte(3) / 255 : 1 }
}

function hexByte(value: number): string {
  return Math.round(Math.min(255, Math.max(0, value)))
    .toString(16)
    .padStart(2, '0')
}

/** Six digits: the opacity is left out. */
function toHexColor({ r, g, b }: RgbaColor): string {
  return `#${hexByte(r)}${hexByte(g)}${hexByte(b)}`
}

/** The same colour with this opacity in place of its own. */
export function withAlpha(text: string, alpha: number): string {
  const color = parseColor(text)
  return color ? toHexColor(color) + hexByte(alpha * 255) : text
}

// ---- laying and mixing

/** What is seen when `color` is painted over an opaque backdrop. */
export function compositeOver(color: RgbaColor, backdrop: RgbaColor): RgbaColor {
  return { ...blend(color, backdrop, color.a), a: 1 }
}

function blend(first: RgbaColor, second: RgbaColor, weight: number): RgbaColor {
  const channel = (one: number, other: number) => one * weight + other * (1 - weight)
  return { r: channel(first.r, second.r), g: channel(first.g, second.g), b: channel(first.b, second.b), a: 1 }
}

/** An opaque blend with `weight` of the first colour. Over `base`, translucent colours count as they are seen there. */
export function mixColors(first: string, second: string, weight: number, base?: string): string {
  const one = parseColor(first)
  const other = parseColor(second)
  if (!one || !other) return first
  const backdrop = base === undefined ? null : parseColor(base)
  const seen = (color: RgbaColor) => (backdrop ? compositeOver(color, backdrop) : color)
  return toHexColor(blend(seen(one), seen(other), weight))
}

// ---- contrast

function luminance({ r, g, b }: OpaqueColor): number {
  return 0.2126 * toLinear(r) + 0.7152 * toLinear(g) + 0.0722 * toLinear(b)
}

/** From 1 (the same) to 21 (black on white), for opaque colours. */
export function contrastRatio(one: OpaqueColor, other: OpaqueColor): number {
  const [first, second] = [luminance(one), luminance(other)]
  return (Math.max(first, second) + 0.05) / (Math.min(first, second) + 0.05)
}

function strongestOn(backdrop: OpaqueColor): RgbaColor {
  return contrastRatio(black, backdrop) >= contrastRatio(white, backdrop) ? black : white
}

/** Black or white, whichever reads better on the colour. */
export function readableForeground(color: string, background: string): '#000000' | '#ffffff' {
  const area = parseColor(color)
  const backdrop = parseColor(background) ?? white
  return strongestOn(area ? compositeOver(area, backdrop) : backdrop) === black ? '#000000' : '#ffffff'
}

/** The text colour itself where it reads well on `background` over `base`, else the nearest shade of it that does. */
export function ensureReadableColor(text: string, background: string, base = '#ffffff'): string {
  const color = parseColor(text)
  const area = parseColor(background)
  const ground = parseColor(base)
  if (!color || !area || !ground) return text
  const backdrop = compositeOver(area, ground)
  if (contrastRatio(compositeOver(color, backdrop), backdrop) >= readableContrast) return text
  return toHexColor(findReadableShade(color, backdrop))
}

/** The nearest shade of a colour that reads well on the backdrop. */
export function findReadableShade(color: OpaqueColor, backdrop: OpaqueColor): RgbaColor {
  const target = strongestOn(backdrop)
  // A little more than needed, so that the rounded result still reaches it.
  const wanted = readableContrast + 0.1
  let best = target
  let low = 0
  let high = 1
  for (let round = 0; round < 16; round += 1) {
    const amount = (low + high) / 2
    const channel = (from: number, to: number) => Math.round(from + (to - from) * amount)
    const candidate = { r: channel(color.r, target.r), g: channel(color.g, target.g), b: channel(color.b, target.b), a: 1 }
    if (contrastRatio(candidate, backdrop) >= wanted) {
      best = candidate
      high = amount
    } else {
      low = amount
    }
  }
  return best
}

// ---- OKLab, in which equal distances look equally different

/** Of whole channels. Terminals may show ten thousand colours at once, and ask for the contrast of each. */
const linearChannels = Array.from({ length: 256 }, (_, channel) => computeLinear(channel))

function toLinear(channel: number): number {
  return Number.isInteger(channel) ? linearChannels[channel]! : computeLinear(channel)
}

function computeLinear(channel: number): number {
  const value = channel / 255
  return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4
}

export function srgbToOklab(color: RgbaColor): OklabColor {
  const [r, g, b] = [toLinear(color.r), toLinear(color.g), toLinear(color.b)]
  const l = Math.cbrt(0.4122214708 * r + 0.5363325363 * g + 0.0514459929 * b)
  const m = Math.cbrt(0.2119034982 * r + 0.6806995451 * g + 0.1073969566 * b)
  const s = Math.cbrt(0.0883024619 * r + 0.2817188376 * g + 0.6299787005 * b)
  return {
    l: 0.2104542553 * l + 0.793617785 * m - 0.0040720468 * s,
    a: 1.9779984951 * l - 2.428592205 * m + 0.4505937099 * s,
    b: 0.0259040371 * l + 0.7827717662 * m - 0.808675766 * s,
  }
}

function oklabToSrgb({ l, a, b }: OklabColor): RgbaColor {
  const [long, medium, short] = [
    (l + 0.3963377774 * a + 0.2158037573 * b) ** 3,
    (l - 0.1055613458 * a - 0.0638541728 * b) ** 3,
    (l - 0.0894841775 * a - 1.291485548 * b) ** 3,
  ]
  const channel = (value: number) => 255 * (value <= 0.0031308 ? 12.92 * value : 1.055 * value ** (1 / 2.4) - 0.055)
  return {
    r: channel(4.0767416621 * long - 3.3077115913 * medium + 0.2309699292 * short),
    g: channel(-1.2684380046 * long + 2.6097574011 * medium - 0.3413193965 * short),
    b: channel(-0.0041960863 * long - 0.7034186147 * medium + 1.707614701 * short),
    a: 1,
  }
}

/** In degrees. */
const hueOf = ({ a, b }: OklabColor) => (Math.atan2(b, a) * 180) / Math.PI

/** The first colour that people would call by the name of this hue, else the last one turned to it. */
export function findColorOfHue(hue: number, texts: readonly string[]): string {
  const isNear = (text: string) => {
    const color = parseColor(text)
    const distance = color ? Math.abs(hueOf(srgbToOklab(color)) - hue) % 360 : 180
    return Math.min(distance, 360 - distance) <= 20
  }
  const last = texts.at(-1) ?? ''
  const near = texts.find(isNear)
  const color = parseColor(last)
  if (near || !color) return near ?? last
  const { l, a, b } = srgbToOklab(color)
  const [strength, angle] = [Math.hypot(a, b), (hue * Math.PI) / 180]
  return toHexColor(oklabToSrgb({ l, a: strength * Math.cos(angle), b: strength * Math.sin(angle) }))
}

/** How different two colours look when `background` lies behind them over `base`; null when one can't be read. */
export function colorDistance(one: string, other: string, background: string, base: string): number | null {
  const [first, second, area, ground] = [one, other, background, base].map(parseColor)
  if (!first || !second || !area || !ground) return null
  const backdrop = compositeOver(area, ground)
  const [a, b] = [srgbToOklab(compositeOver(first, backdrop)), srgbToOklab(compositeOver(second, backdrop))]
  return Math.hypot(a.l - b.l, a.a - b.a, a.b - b.b)
}
