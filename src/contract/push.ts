import { z } from 'zod'
import { normalizeLocale } from '../lib/locales'

// Notices that reach a browser while none of its windows is open: the server hands them to the browser's push service.

/** GET /api/push/key: the key that subscriptions are made for, in base64url. */
export const pushKey = z.object({ publicKey: z.string() })

const shortText = z.string().min(1).max(200)
/** The language in which its user reads. */
const locale = z.string().default('en').transform(normalizeLocale)

/** POST /api/push/subscriptions. A device has one; a new one takes its place. */
export const pushSubscription = z.object({
  endpoint: z.url().max(2000),
  keys: z.object({ p256dh: shortText, auth: shortText }),
  /** Of the page that made it. */
  origin: shortText,
  platform: shortText,
  /** Tells this installation of the application from others. */
  installId: shortText,
  locale,
})
export type PushSubscriptionRecord = z.output<typeof pushSubscription>
export const pushSubscribed = z.object({ ok: z.boolean() })

/** DELETE /api/push/subscriptions */
export const pushUnsubscription = pushSubscription.pick({ endpoint: true })

/**
 * POST /api/push/phones: the application on a phone, for when it is closed. A device has one registration, too. `pushKey`: 32 bytes in
 * base64, with which the texts are sealed.
 */
export const phoneRegistration = z.object({
  /** Android's grow with time, and have no length that one could count on. */
  token: z.string().min(1).max(4096),
  platform: z.enum(['ios', 'android']),
  environment: z.enum(['sandbox', 'production']).optional(),
  pushKey: z
    .string()
    .regex(/^[A-Za-z\d+/]{43}=$/)
    .optional(),
  installId: shortText,
  locale,
})

export type PhoneRegistration = z.output<typeof phoneRegistration>

/** GET /api/push/phones: `reachable` is false where nobody takes notices to phones for this server. */
export const phoneReach = z.object({ reachable: z.boolean() })

/** DELETE /api/push/phones */
export const phoneUnregistration = phoneRegistration.pick({ token: true })

/** What the server hands to the sender, which passes it on to the phone. `sealed`: title and body, when the phone has a key. */
export type PhonePush = {
  token: string
  platform: 'ios' | 'android'
  environment?: 'sandbox' | 'production'
  tag?: string
  data: { sessionId?: string; serverId: string }
  title?: string
  body?: string
  sealed?: string
}

/**
 * POST /api/push/activity: whether the user has a window of this installation before them. 404 when the server has no subscription of it,
 * or one whose right has ended: it has to be made anew.
 */
export const pushActivity = z.object({
  installId: shortText,
  active: z.boolean(),
  /** When that was so, by the clock of the device: a later report may arrive first. */
  at: z.number(),
})
export type PushActivity = z.output<typeof pushActivity>

/** What the service worker is sent. */
export type PushPayload = { title?: string; body?: string; tag?: string; data: { sessionId?: string } }
