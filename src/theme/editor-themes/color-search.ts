import { compositeOver, contrastRatio, mixColors, parseColor, type RgbaColor, withAlpha } from '../colors'

const rounds = 16

/** How colours look together on one background. Translucent ones count as they are seen there. */
export function colorsOn(background: string) {
  const backdrop: RgbaColor = parseColor(background) ?? { r: 255, g: 255, b: 255, a: 1 }

  /** What can't be read as a colour has no contrast with anything. */
  function contrast(one: string, other: string): number {
    const [first, second] = [parseColor(one), parseColor(other)]
    return first && second ? contrastRatio(compositeOver(first, backdrop), compositeOver(second, backdrop)) : 1
  }

  const leastContrast = (color: string, areas: readonly string[]) => Math.min(...areas.map((area) => contrast(color, area)))
  const mix = (first: string, second: string, weight: number) => mixColors(first, second, weight, background)

  /** Moves a colour towards another one, just as far as it needs to. */
  function approach(start: string, target: string, isFine: (color: string) => boolean): string {
    if (isFine(start)) return start
    let best = target
    let [low, high] = [0, 1]
    for (let round = 0; round < rounds; round += 1) {
      const share = (low + high) / 2
      const candidate = mix(target, start, share)
      if (isFine(candidate)) [best, high] = [candidate, share]
      else low = share
    }
    return best
  }

  /** Keeps what only separates or marks an area from standing out: it may have so much contrast with each of the areas. */
  function fade(color: string, areas: readonly string[], caps: readonly number[]): string {
    const most = Math.max(...caps)
    const isFine = (candidate: string) => areas.every((area, index) => contrast(candidate, area) <= loosen(caps[index] ?? most, most))
    if (isFine(color)) return color
    let best = withAlpha(color, 0)
    let [low, high] = [0, 1]
    for (let round = 0; round < rounds; round += 1) {
      const opacity = (low + high) / 2
      const candidate = withAlpha(color, opacity)
      if (isFine(candidate)) [best, low] = [candidate, opacity]
      else high = opacity
    }
    return best
  }

  return { contrast, leastContrast, mix, approach, fade }
}

function loosen(cap: number, most: number): number {
  return cap + (most - cap) * 0.2
}
