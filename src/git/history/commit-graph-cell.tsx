import { memo } from 'react'
import type { LaneConnector, LanedCommit } from './commit-lanes'

const laneWidth = 12
const colors = ['function', 'string', 'keyword', 'number', 'type'].map((kind) => `var(--syntax-${kind})`)
const colorOf = (lane: number) => colors[lane % colors.length]!

/** More lanes could hardly be told apart, and the texts need the room. What lies beyond this one stands in it. */
const lastLane = 24
const centerOf = (lane: number) => Math.min(lane, lastLane) * laneWidth + laneWidth / 2 + 4

/** Each row is as wide as its own lanes, so that one busy place doesn't push all texts to the side. */
export function graphWidth({ lane, connectors }: LanedCommit): number {
  const last = Math.max(lane, ...connectors.map(({ fromLane, toLane }) => Math.max(fromLane, toLane)))
  return (Math.min(last, lastLane) + 1) * laneWidth + 8
}

/** With hundreds of branches most lines run where nobody sees them. */
function findVisible({ connectors }: LanedCommit): LaneConnector[] {
  return connectors.filter(({ fromLane, toLane }) => Math.min(fromLane, toLane) <= lastLane)
}

/** One row of the graph: its lines meet those of the rows above and below. */
export const CommitGraphCell = memo(function CommitGraphCell({ row, height }: { row: LanedCommit; height: number }) {
  const width = graphWidth(row)
  // Lines that only pass by lie below the others.
  const ordered = findVisible(row).toSorted((one, other) => Number(other.type === 'passing') - Number(one.type === 'passing'))
  return (
    <svg aria-hidden width={width} height={height} className="shrink-0 overflow-hidden rtl:-scale-x-100" fill="none" strokeWidth={1.5}>
      {ordered.map((connector) => (
        <path
          key={`${connector.type}${connector.fromLane}-${connector.toLane}`}
          d={pathOf(connector, height)}
          stroke={colorOf(connector.type === 'branch-out' ? connector.toLane : connector.fromLane)}
        />
      ))}
      <circle cx={centerOf(row.lane)} cy={height / 2} r={3.5} fill={colorOf(row.lane)} />
    </svg>
  )
})

function pathOf({ type, fromLane, toLane }: LaneConnector, height: number): string {
  const [from, to, middle] = [centerOf(fromLane), centerOf(toLane), height / 2]
  if (type === 'merge-in') return `M${from} 0C${from} ${height / 4} ${to} ${height / 4} ${to} ${middle}`
  if (type === 'branch-out') return `M${from} ${middle}C${from} ${middle * 1.5} ${to} ${middle * 1.5} ${to} ${height}`
  return `M${from} ${type === 'bottom-stub' ? middle : 0}V${type === 'top-stub' ? middle : height}`
}

/** The lines that go on beside the details of an open row, however long these are. */
export function CommitGraphLines({ row }: { row: LanedCommit }) {
  const lanes = new Set(findVisible(row).flatMap(({ type, toLane }) => (type === 'top-stub' || type === 'merge-in' ? [] : toLane)))
  return (
    <svg aria-hidden width={graphWidth(row)} className="absolute inset-0 h-full rtl:-scale-x-100" strokeWidth={1.5}>
      {[...lanes].map((lane) => (
        <line key={lane} x1={centerOf(lane)} x2={centerOf(lane)} y2="100%" stroke={colorOf(lane)} />
      ))}
    </svg>
  )
}
