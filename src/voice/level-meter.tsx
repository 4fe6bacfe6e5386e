import { useEffect, useRef } from 'react'
import type { Dictation } from './dictation'

const barWidth = 2
const pitch = 4

/** The loudness of the last seconds, the newest at the end. Each level moves the others on by one place. */
export function DictationLevelMeter({ dictation, className }: { dictation: Pick<Dictation, 'levels'>; className?: string }) {
  const canvasRef = useRef<HTMLCanvasElement>(null)
  useEffect(() => {
    const canvas = canvasRef.current
    const pen = canvas?.getContext('2d')
    if (!canvas || !pen) return undefined
    const color = getComputedStyle(canvas).color
    // Only whole pixels can be moved again and again without getting blurred.
    const pixels = (length: number) => Math.round(length * devicePixelRatio)
    const fit = new ResizeObserver(() => {
      canvas.width = pixels(canvas.clientWidth)
      canvas.height = pixels(canvas.clientHeight)
      pen.strokeStyle = color
      pen.lineWidth = pixels(barWidth)
      pen.lineCap = 'round'
    })
    fit.observe(canvas)
    const draw = (level: number) => {
      const { width, height } = canvas
      if (width === 0) return
      pen.globalCompositeOperation = 'copy'
      pen.drawImage(canvas, -pixels(pitch), 0)
      pen.globalCompositeOperation = 'source-over'
      const x = width - pen.lineWidth / 2
      // Quiet speech should show, too.
      const half = Math.max(0.01, ((height - pen.lineWidth) / 2) * Math.sqrt(level))
      pen.beginPath()
      pen.moveTo(x, height / 2 - half)
      pen.lineTo(x, height / 2 + half)
      pen.stroke()
    }
    dictation.levels.add(draw)
    return () => {
      dictation.levels.delete(draw)
      fit.disconnect()
    }
  }, [dictation])
  return <canvas ref={canvasRef} aria-hidden="true" className={className} />
}
