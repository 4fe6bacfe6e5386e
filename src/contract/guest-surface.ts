import { z } from 'zod'

// The screen that the service of an extension shows beside the chat: the agent works on it, and people can take over. Every text is one
// JSON object; each picture comes as bytes right behind its "frame".

export function surfaceSocketPath(guestId: string): string {
  return `/api/guests/${guestId}/surface/ws`
}

const pixels = z.number().int().positive().max(16_384)
const place = z.number().int().min(-32_768).max(32_768)
const id = z.string().min(1).max(128)

const surfaceFrame = z.object({
  type: z.literal('frame'),
  seq: z.number(),
  width: pixels,
  height: pixels,
  mime: z
    .string()
    .regex(/^image\/[\w.+-]+$/)
    .max(100),
  /** The agent is working on it. */
  agentActive: z.boolean(),
  title: z.string().optional(),
})
export type SurfaceFrame = z.infer<typeof surfaceFrame>

export const surfaceEnds = ['stopped', 'disabled', 'failed'] as const
export type SurfaceEnd = (typeof surfaceEnds)[number]

export const surfaceControl = z.object({ controller: z.enum(['user', 'agent', 'none']), /** It is this viewer. */ mine: z.boolean() })
export type GuestSurfaceControl = z.infer<typeof surfaceControl>

/** What a viewer hears. */
export const surfaceMessage = z.discriminatedUnion('type', [
  z.object({ type: z.literal('hello'), viewerId: id }),
  surfaceFrame,
  surfaceControl.extend({ type: z.literal('control') }),
  z.object({ type: z.literal('resized'), width: pixels, height: pixels }),
  z.object({ type: z.literal('clipboard'), id, text: z.string() }),
  z.object({ type: z.literal('ended'), reason: z.enum(surfaceEnds) }),
])
export type GuestSurfaceMessage = z.infer<typeof surfaceMessage>

const modifiers = z.object({ alt: z.boolean(), ctrl: z.boolean(), meta: z.boolean(), shift: z.boolean() })
export const inputEvent = z.discriminatedUnion('type', [
  z.object({
    type: z.literal('pointer'),
    action: z.enum(['down', 'move', 'up']),
    x: place,
    y: place,
    /** As the browser numbers them; -1 for a move. */
    button: z.number().int().min(-1).max(31),
    buttons: z.number().int().min(0),
    modifiers,
  }),
  z.object({ type: z.literal('wheel'), x: place, y: place, deltaX: z.number(), deltaY: z.number(), modifiers }),
  z.object({ type: z.literal('key'), action: z.enum(['down', 'up']), key: z.string().max(50), code: z.string().max(50), modifiers }),
  z.object({ type: z.literal('text'), text: z.string().min(1).max(1_000_000) }),
])
export type GuestInputEvent = z.infer<typeof inputEvent>

const input = z.object({ type: z.literal('input'), events: z.array(inputEvent).min(1).max(10_000) })
const resize = z.object({ type: z.literal('resize'), width: pixels, height: pixels })

/** What a viewer says. */
export const viewerMessage = z.discriminatedUnion('type', [
  z.object({ type: z.literal('ack'), seq: z.number() }),
  input,
  z.object({ type: z.literal('release') }),
  resize,
  z.object({ type: z.literal('clipboard-read'), id }),
])
export type ViewerMessage = z.input<typeof viewerMessage>

/** What the service hears. docs/extensions.md tells authors how it shows its pictures. */
export type MessageToService =
  | { type: 'control'; controller: 'user' | 'none' }
  | { type: 'clipboard-read' }
  | z.infer<typeof input>
  | z.infer<typeof resize>
