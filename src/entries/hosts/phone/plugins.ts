import { z } from 'zod'
import { platformFetch } from '../../../runtime/platform-fetch'
import { readHostState, sendHostEvent, writeHostState } from '../test-controls'

// The plugins of the phone shell, as far as a browser can be a phone.

type Method = (options: unknown) => unknown
type Plugins = Record<string, Record<string, Method>>

/** An option that the plugin doesn't know is a mistake of the page, and fails here. */
function method<Shape extends z.ZodRawShape>(fields: Shape, run: (options: z.output<z.ZodObject<Shape>>) => unknown): Method {
  const schema = z.strictObject(fields)
  return (options) => run(schema.parse(options ?? {}) as z.output<z.ZodObject<Shape>>)
}

const nothing = () => undefined
const plain = method({}, nothing)

const fileFields = { name: z.string().min(1), mediaType: z.string(), data: z.base64() }
const saveFile = method(fileFields, async ({ name, mediaType, data }) => {
  // It may lie among the stores of the application, which look at their start for the host that is only being made here.
  const { downloadBlob } = await import('../../../lib/download-blob')
  downloadBlob(new Blob([Uint8Array.from(atob(data), (letter) => letter.charCodeAt(0))], { type: mediaType }), name)
})

const granted = { receive: 'granted' }

export const phonePlugins: Plugins = {
  App: {
    getState: method({}, () => ({ isActive: document.visibilityState === 'visible' })),
    minimizeApp: plain,
    getLaunchUrl: method({}, () => {
      const url = readHostState<string>('launchUrl')
      return url ? { url } : null
    }),
    openSettings: plain,
  },
  StatusBar: {
    setOverlaysWebView: method({ overlay: z.boolean() }, nothing),
    setBackgroundColor: method({ color: z.string().regex(/^#[\da-f]{6}([\da-f]{2})?$/i) }, nothing),
    setStyle: method({ style: z.enum(['DARK', 'LIGHT', 'DEFAULT']) }, nothing),
    show: plain,
  },
  Keyboard: {
    show: plain,
    hide: method({}, () => (document.activeElement as HTMLElement | null)?.blur()),
    setAccessoryBarVisible: method({ isVisible: z.boolean() }, nothing),
  },
  PushNotifications: {
    checkPermissions: method({}, () => (readHostState('push') ? granted : { receive: 'prompt' })),
    requestPermissions: method({}, () => {
      writeHostState('push', true)
      return granted
    }),
    register: method({}, () => void setTimeout(() => sendHostEvent('registration', { value: 'stand-in-device' }))),
  },
  CapacitorHttp: {
    request: method(
      { url: z.url(), method: z.string().optional(), headers: z.record(z.string(), z.string()).optional(), data: z.unknown().optional() },
      async ({ url, data, ...init }) => {
        const body = data === undefined || typeof data === 'string' ? data : JSON.stringify(data)
        // The shell has no cookies of the page.
        const answer = await platformFetch(url, { ...init, body, credentials: 'omit' })
        const isJson = answer.headers.get('content-type')?.includes('json')
        return { status: answer.status, data: isJson ? await answer.json() : await answer.text() }
      },
    ),
  },
  SecureStorage: {
    get: method({ key: z.string().min(1) }, ({ key }) => ({ value: readHostState<string>(`secure.${key}`) })),
    set: method({ key: z.string().min(1), value: z.string() }, ({ key, value }) => writeHostState(`secure.${key}`, value)),
    remove: method({ key: z.string().min(1) }, ({ key }) => writeHostState(`secure.${key}`, null)),
  },
  BarcodeScanner: {
    requestPermissions: method({}, () => ({ camera: 'granted' })),
    // Nothing lies before the camera until a test says so.
    scan: method({ formats: z.array(z.string()).optional() }, () => ({ barcodes: [] })),
    startScan: method({ formats: z.array(z.string()).optional() }, nothing),
    stopScan: plain,
  },
  FileExport: { save: saveFile, share: saveFile },
  HomeScreen: {
    update: method(
      {
        runtimeKey: z.string(),
        attentionCount: z.int(),
        recentSessions: z.array(z.strictObject({ id: z.string(), title: z.string(), unread: z.boolean(), project: z.string().nullable() })),
        projects: z.array(z.strictObject({ id: z.string(), label: z.string() })),
      },
      nothing,
    ),
  },
  PushKey: { get: method({}, () => ({ key: pushKey })) },
}

/** Only iPhones have shortcuts that send requests. */
export const applePlugins: Plugins = {
  ShortcutRequests: {
    takePending: method({}, () => {
      const request = readHostState<{ projectId?: string; text?: string }>('shortcutRequest')
      writeHostState('shortcutRequest', null)
      return { request }
    }),
  },
}

/** 32 bytes, as the shell makes them for each device. */
export const pushKey = btoa('a key that only a stand-in knows')
