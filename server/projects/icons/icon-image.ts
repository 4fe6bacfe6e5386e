import { isHarmfulDrawing } from '../../files/drawings'
import { mediaTypeOf } from '../../files/media-type'

const iconFileStart = Buffer.from([0, 0, 1, 0])

/** The type of an image that can be an icon, as its bytes tell it; null for anything else. */
export function iconTypeOf(bytes: Buffer): string | null {
  const type = mediaTypeOf('', bytes.subarray(0, 512))
  if (type === 'image/png' || type === 'image/jpeg') return type
  if (bytes.subarray(0, 4).equals(iconFileStart)) return 'image/x-icon'
  const start = bytes.toString('utf8', 0, 4096).replace(/^\uFEFF|<\?.*?\?>|<!--.*?-->|<!DOCTYPE[^>]*>/gs, '')
  // Icons are drawn as soon as the window opens: it could never be used again.
  return /^\s*<svg[\s/>]/.test(start) && !isHarmfulDrawing(bytes) ? 'image/svg+xml' : null
}

const paint = /\b(fill|stroke|stop-color)(\s*[:=]\s*["']?\s*)(#[0-9a-f]{3,8}\b|rgba?\([^)]*\)|[a-z]+\b)/gi
const noColor = new Set(['none', 'transparent', 'inherit', 'url', 'currentcolor'])

/** A drawing of one colour takes the given one, so that it can be seen on every theme. Others stay as they are. */
export function tintDrawing(svg: string, color: string): string {
  const colors = new Set([...svg.matchAll(paint)].map((match) => match[3]!.toLowerCase()).filter((name) => !noColor.has(name)))
  if (colors.size > 1) return svg
  const tinted = svg.replace(paint, (whole, property: string, between: string, name: string) => {
    return noColor.has(name.toLowerCase()) ? whole : property + between + color
  })
  // Shapes without a colour of their own are black, and "currentColor" is that of the root.
  return tinted.replace(/<svg\b([^>]*)/, (root, attributes: string) => {
    return `<svg color="${color}"${/\sfill\s*=/.test(attributes) ? '' : ` fill="${color}"`}${root.slice('<svg'.length)}`
  })
}
