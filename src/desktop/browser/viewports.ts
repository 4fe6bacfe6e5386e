// The sizes of devices that a page can be shown at.

/** Null: the page has the room there is. */
export type Viewport = { width: number; height: number } | null

export const viewportPresets = [
  { id: 'phone', labelKey: 'contextPanel.browser.device.phone', width: 390, height: 844 },
  { id: 'tablet', labelKey: 'contextPanel.browser.device.tablet', width: 820, height: 1180 },
  { id: 'laptop', labelKey: 'contextPanel.browser.device.laptop', width: 1280, height: 800 },
] as const

export const viewportLimits = { min: 200, max: 4_000 }
const limit = (pixels: number) => Math.min(viewportLimits.max, Math.max(viewportLimits.min, Math.round(pixels)))

/** Changes one side or both. */
export function resizeViewport(viewport: Viewport, change: Partial<NonNullable<Viewport>>): NonNullable<Viewport> {
  const { width, height } = { ...(viewport ?? viewportPresets[2]), ...change }
  return { width: limit(width), height: limit(height) }
}

export function presetOf(viewport: Viewport): (typeof viewportPresets)[number] | undefined {
  return viewportPresets.find(({ width, height }) => width === viewport?.width && height === viewport.height)
}

/** As the agent writes it: "fill", the name of a device, or "1024x768". Undefined: it is none of these. */
export function readViewport(text: unknown): Viewport | undefined {
  if (typeof text !== 'string') return undefined
  const asked = text.trim().toLowerCase()
  if (asked === 'fill') return null
  const preset = viewportPresets.find(({ id }) => id === asked)
  if (preset) return resizeViewport(preset, {})
  const [, width, height] = /^(\d{1,5})\s*[x×]\s*(\d{1,5})$/.exec(asked) ?? []
  return width && height ? resizeViewport(null, { width: Number(width), height: Number(height) }) : undefined
}

export function writeViewport(viewport: Viewport): string {
  return viewport ? `${viewport.width}x${viewport.height}` : 'fill'
}
