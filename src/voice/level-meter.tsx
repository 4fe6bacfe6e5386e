import { useEffect, useRef } from 'react'
import type { Dictation } from './dictation'

const barWidth = 2
const pitch = 4

/** The loudness of the last seconds, the newest at the end. Each level draws it once. */
export function DictationLevelMeter({ dictation, className }: { dictation: Dictation; className?: string }) {
  const canvasRef = useRef<HTMLCanvasElement>(null)
  useEffect(() => {
    const canvas = canvasRef.current
    const pen = canvas?.getContext('2d')
    if (!canvas || !pen) return undefined
    const history: number[] = []
    const color = getComputedStyle(canvas).color
    let [width, height] = [0, 0]
    const fit = new ResizeObserver(() => {
      width = canvas.clientWidth
      height = canvas.clientHeight
      canvas.width = width * devicePixelRatio
      canvas.height = height * devicePixelRatio
      pen.scale(devicePixelRatio, devicePixelRatio)
    })
    fit.observe(canvas)
    const draw = (level: number) => {
      history.push(level)
      history.splice(0, history.length - Math.max(1, Math.floor(width / pitch)))
      pen.clearRect(0, 0, width, height)
      pen.strokeStyle = color
      pen.lineWidth = barWidth
      pen.lineCap = 'round'
      pen.beginPath()
      history.forEach((loudness, index) => {
        const x = width - barWidth / 2 - (history.length - 1 - index) * pitch
        // Quiet speech should show, too.
        const half = Math.max(0.01, (height - barWidth) / 2 * Math.sqrt(loudness))
        pen.moveTo(x, height / 2 - half)
        pen.lineTo(x, height / 2 + half)
      })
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
