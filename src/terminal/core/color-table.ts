import { contrastRatio, findReadableShade, readableContrast } from '../../theme/colors'
import type { RgbColor, SurfaceTheme } from './terminal-records'
import type { ColorRequest } from './xterm-internals'

const foregroundIndex = 256
const backgroundIndex = 257
const cursorIndex = 258

const black: RgbColor = { r: 0, g: 0, b: 0 }

/** The sixteen colours of terminals without a theme. */
const usualColors = [
  0x000000, 0xcd0000, 0x00cd00, 0xcdcd00, 0x0000ee, 0xcd00cd, 0x00cdcd, 0xe5e5e5, 0x7f7f7f, 0xff0000, 0x00ff00, 0xffff00, 0x5c5cff,
  0xff00ff, 0x00ffff, 0xffffff,
].map(toRgb)

const cubeSteps = [0, 95, 135, 175, 215, 255]
const cube = Array.from({ length: 216 }, (_, index) => ({
  r: cubeSteps[Math.floor(index / 36)] ?? 0,
  g: cubeSteps[Math.floor(index / 6) % 6] ?? 0,
  b: cubeSteps[index % 6] ?? 0,
}))
const greys = Array.from({ length: 24 }, (_, index) => ({ r: 8 + index * 10, g: 8 + index * 10, b: 8 + index * 10 }))

function toRgb(value: number): RgbColor {
  return { r: (value >> 16) & 255, g: (value >> 8) & 255, b: value & 255 }
}

/** The theme's colours, and over them those that the program set. */
export class ColorTable {
  /** Grows with every change, so that rows drawn in older colours are recognised. */
  version = 0
  private themed: RgbColor[] = []
  private readonly set = new Map<number, RgbColor>()
  private readonly direct = new Map<number, RgbColor>()

  /** Neighbours mostly have the same colours. */
  private lastReadable: { color: RgbColor; behind: RgbColor; version: number; result: RgbColor } | null = null

  constructor(theme: SurfaceTheme) {
    this.setTheme(theme)
  }

  get foreground(): RgbColor {
    return this.get(foregroundIndex)
  }

  get background(): RgbColor {
    return this.get(backgroundIndex)
  }

  get cursor(): RgbColor {
    return this.get(cursorIndex)
  }

  setTheme({ palette, foreground, background, cursor }: SurfaceTheme): void {
    const first = palette ? Array.from({ length: 16 }, (_, index) => palette[index] ?? black) : usualColors
    this.themed = [...first, ...cube, ...greys, foreground, background, cursor]
    this.version += 1
  }

  get(index: number): RgbColor {
    return this.set.get(index) ?? this.themed[index] ?? black
  }

  /** The same colour is the same object, so that neighbours are compared quickly. */
  getDirect(value: number): RgbColor {
    let color = this.direct.get(value)
    if (!color) {
      // A colourful picture must not stay in memory for ever.
      if (this.direct.size > 4096) this.direct.clear()
      color = toRgb(value)
      this.direct.set(value, color)
    }
    return color
  }

  /**
   * Programs choose colours for others that they don't know. This is the nearest shade that can be read on what lies behind it;
   * for usual text the colour of the background, where that will do.
   */
  getReadable(color: RgbColor, behind: RgbColor): RgbColor {
    const { lastReadable: last, version } = this
    if (last?.color === color && last.behind === behind && last.version === version) return last.result
    const result = this.findReadable(color, behind)
    this.lastReadable = { color, behind, version, result }
    return result
  }

  private findReadable(color: RgbColor, behind: RgbColor): RgbColor {
    if (isReadable(color, behind)) return color
    if (sameColor(color, this.foreground) && isReadable(this.background, behind)) return this.background
    return this.keep(findReadableShade(color, behind))
  }

  /** Half way to what lies behind the text. */
  getFaint(color: RgbColor, behind: RgbColor): RgbColor {
    const mix = (one: number, other: number) => Math.round((one + other) / 2)
    return this.keep({ r: mix(color.r, behind.r), g: mix(color.g, behind.g), b: mix(color.b, behind.b) })
  }

  private keep({ r, g, b }: RgbColor): RgbColor {
    return this.getDirect((r << 16) | (g << 8) | b)
  }

  apply(requests: ColorRequest[], answer: (text: string) => void): void {
    for (const { type, index, color } of requests) {
      if (type === 0 && index !== undefined) answer(describeColor(index, this.get(index)))
      else if (type === 1 && index !== undefined && color) this.set.set(index, { r: color[0], g: color[1], b: color[2] })
      else if (type === 2) this.restore(index)
    }
    this.version += 1
  }

  reset(): void {
    this.set.clear()
    this.version += 1
  }

  private restore(index: number | undefined): void {
    if (index !== undefined) this.set.delete(index)
    else for (const entry of [...this.set.keys()]) if (entry < foregroundIndex) this.set.delete(entry)
  }
}

const isReadable = (text: RgbColor, behind: RgbColor) => contrastRatio(text, behind) >= readableContrast

export function sameColor(one: RgbColor, other: RgbColor): boolean {
  return one === other || (one.r === other.r && one.g === other.g && one.b === other.b)
}

function describeColor(index: number, { r, g, b }: RgbColor): string {
  const name = index < foregroundIndex ? `4;${index}` : String(10 + index - foregroundIndex)
  const channels = [r, g, b].map((value) => value.toString(16).padStart(2, '0').repeat(2))
  return `\x1b]${name};rgb:${channels.join('/')}\x1b\\`
}
