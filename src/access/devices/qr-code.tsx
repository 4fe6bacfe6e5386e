/*
 * Encodes a text as a QR code and draws it as a single SVG path, one unit of the viewBox for each
 * module.
 */
import { useMemo } from 'react'
import { encode } from 'uqr'

/** Many cameras read it only so, whatever the theme. */
const darkOnLight = { background: '#fff', color: '#000' }

export function QrCode({ text, label }: { text: string; label: string }) {
  // Encoding is repeated only when the text changes, not on each render.
  const { size, path } = useMemo(() => draw(text), [text])
  return (
    <svg
      role="img"
      aria-label={label}
      viewBox={`0 0 ${size} ${size}`}
      shapeRendering="crispEdges"
      style={darkOnLight}
      className="aspect-square w-full rounded-lg"
    >
      <path d={path} fill="currentColor" />
    </svg>
  )
}

function draw(text: string): { size: number; path: string } {
  const { size, data } = encode(text, { ecc: 'L', border: 3 })
  // Each dark module becomes a closed square of one unit: column 5 in row 2 gives "M5 2h1v1h-1z".
  // Light modules add nothing and let the background through.
  const path = data.flatMap((row, y) => row.flatMap((isDark, x) => (isDark ? [`M${x} ${y}h1v1h-1z`] : []))).join('')
  return { size, path }
}
