/**
 * Draws series of numbers as lines in one SVG, with one horizontal unit for each sample and a
 * vertical scale that all series share. The highest value among them sets that scale, so lines can
 * be compared within a chart but not between charts. The drawing is stretched to its box, while
 * the strokes keep their thickness.
 */
export type Series = { samples: readonly number[]; color: string; filled?: boolean }

const height = 56
/** Above the peak. */
const room = 4

type SparklineProps = { series: readonly Series[]; windowSeconds: number; label: string; topLabel: string }

/** The newest samples stand at the right edge. */
export function Sparkline({ series, windowSeconds, label, topLabel }: SparklineProps) {
  const peak = Math.max(0, ...series.flatMap(({ samples }) => samples))
  const longest = Math.max(0, ...series.map(({ samples }) => samples.length))
  const placeOf = (value: number, index: number) => {
    // The peak lands at 4, half of it at 30, and 0 on the base line at 56. A peak of 0 would mean
    // dividing by zero, so then all points lie on the base line.
    const y = peak === 0 ? height : height - (value * (height - room)) / peak
    // With 30 samples in a window of 120, the first stands at 90 and the last at 119.
    return `${windowSeconds - longest + index},${y.toFixed(2)}`
  }
  return (
    <div className="relative">
      <span className="absolute start-0 top-0 text-meta text-muted-foreground">{topLabel}</span>
      <svg role="img" aria-label={label} viewBox={`0 0 ${windowSeconds} ${height}`} preserveAspectRatio="none" className="h-14 w-full">
        <line x1={0} x2={windowSeconds} y1={height} y2={height} stroke="var(--border)" vectorEffect="non-scaling-stroke" />
        {series
          .filter(({ samples }) => samples.length > 0)
          .map(({ samples, color, filled }, index) => {
            const line = samples.map(placeOf).join(' ')
            // The area needs these two corners on the base line, below the first and the last
            // point.
            const [start, end] = [windowSeconds - longest, windowSeconds - longest + samples.length - 1]
            return (
              <g key={index}>
                {filled && <polygon points={`${start},${height} ${line} ${end},${height}`} fill={color} opacity={0.18} />}
                <polyline
                  points={line}
                  fill="none"
                  stroke={color}
                  strokeWidth={1.5}
                  strokeLinejoin="round"
                  strokeLinecap="round"
                  vectorEffect="non-scaling-stroke"
                />
              </g>
            )
          })}
      </svg>
    </div>
  )
}
