/** One measured figure beside what the same work costs without our code, taken in the same run. */
export type Figure = {
  name: string
  value: number
  baseline: number
  unit: string
  /** What the baseline is, in a few words. */
  against: string
  /** In words: the figure is to stay below it. */
  aim?: string
}

export type Measurement = () => Promise<Figure[]>

export function median(values: readonly number[]): number {
  return percentile(values, 50)
}

export function percentile(values: readonly number[], share: number): number {
  const sorted = [...values].sort((one, other) => one - other)
  return sorted[Math.min(sorted.length - 1, Math.floor((sorted.length * share) / 100))] ?? NaN
}

export function printFigure({ name, value, baseline, unit, against, aim }: Figure): void {
  const line = `${name.padEnd(58)} ${format(value).padStart(9)} ${unit.padEnd(6)} ${against}: ${format(baseline)}`
  console.log(aim ? `${line}  (aim: ${aim})` : line)
}

function format(value: number): string {
  if (Number.isNaN(value)) return '-'
  return value >= 100 ? value.toFixed(0) : value.toFixed(value >= 10 ? 1 : 2)
}
