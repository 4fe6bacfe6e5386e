import { createContext, useContext } from 'react'
import type { PhoneRegistration as PhoneRecord, PushSubscriptionRecord } from '../contract/push'
import { isRecord } from '../lib/is-record'
import type { FilesApi } from './files/files-api'
import { readHostGlobal } from './host-globals'
import { createRuntimeUrlBuilder, installRuntimeUrls, type RuntimeUrlBuilder } from './urls'

/** What a window can do with its server, handed to every mounted application. Members may be absent on a host. */
export type RuntimeApis = {
  runtime: RuntimeDescription
  files?: FilesApi
  notifications?: NotificationsApi
  push?: PushApi
  /** Only inside the editor's web view. */
  vscode?: EditorWorkbench
  editor?: EditorFiles
}

export type RuntimeDescription = { platform: 'web'; isDesktop: boolean; isVSCode: boolean; label: string }

/** Something to tell the user outside the page. */
export type NotificationRequest = {
  title?: string
  body?: string
  /** Takes the place of an earlier notification with the same one. */
  tag?: string
  kind?: string
  /** The session it is about: a click opens it. */
  sessionId?: string
  directory?: string
  runtimeKey?: string
  /** Not while the user looks at the page. */
  requireHidden?: boolean
  /** Also while they do; the desktop shell decides otherwise. */
  showWhenFocused?: boolean
}

export type NotificationsApi = {
  /** Answers whether the user was told, or needs not to be. */
  notifyAgentCompletion(request: NotificationRequest): Promise<boolean>
  canNotify(): boolean
}

/** Notices that the server sends through the browser's push service. */
export type PushApi = {
  getVapidPublicKey(): Promise<{ publicKey: string }>
  subscribe(subscription: Omit<PushSubscriptionRecord, 'installId' | 'locale'>): Promise<{ ok: boolean }>
  unsubscribe(subscription: { endpoint: string }): Promise<void>
  /** For the application on a phone, which the system's own service reaches while it is closed. */
  registerApnsToken(phone: PhoneRegistration): Promise<void>
  unregisterApnsToken(phone: { token: string }): Promise<void>
}

export type PhoneRegistration = Omit<PhoneRecord, 'installId' | 'locale'>

export type PickedFiles = {
  files: { name: string; mimeType: string; dataUrl: string }[]
  skipped: { name: string; reason: string }[]
}

export type ActiveEditorFile = {
  filePath: string
  fileName: string
  relativePath: string
  fileSize: number
  selection?: { startLine: number; endLine: number; text: string }
}

export type EditorWorkbench = {
  openExternalUrl(url: string): Promise<void>
  /** Answers the new list of folders. */
  addWorkspaceFolder(path: string): Promise<{ name: string; path: string }[]>
  pickFiles(options?: { extensions?: string[] }): Promise<PickedFiles>
  attachDroppedUris(uris: string[]): Promise<PickedFiles>
  executeCommand(command: 'morvalen.openSessionInEditor', sessionId: string, title: string): Promise<void>
  /** Calls the listener at once, too. Older hosts don't tell. */
  onActiveEditorChanged?(listener: (file: ActiveEditorFile | null) => void): () => void
}

export type EditorFiles = {
  openFile(path: string, line?: number, column?: number): Promise<void>
  openDiff(original: string, modified: string, label: string, options: { line?: number; patch: string }): Promise<void>
  saveImage(image: { fileName: string; dataUrl: string }): Promise<{ saved: true } | { canceled: true } | { error: string }>
}

// ---- making the set

type OwnedMembers = Omit<RuntimeApis, 'runtime' | 'vscode' | 'editor'>
type Creators = { [Name in keyof OwnedMembers]?: () => NonNullable<OwnedMembers[Name]> }

const creators: Creators = {}

/** The owner of a member enters how it is made. That happens once a set, when somebody first reads the member. */
export function registerRuntimeApi<Name extends keyof OwnedMembers>(name: Name, create: () => NonNullable<OwnedMembers[Name]>): void {
  creators[name] = create as Creators[Name]
}

/** Builds the set of this page and makes `urls` the window's URL builder. */
export function createWebRuntimeApis({ urls }: { urls?: RuntimeUrlBuilder } = {}): RuntimeApis {
  installRuntimeUrls(urls ?? createRuntimeUrlBuilder())
  const editorHost = readHostGlobal('__MORVALEN_EDITOR_HOST__')
  const made: OwnedMembers = {}
  return {
    runtime: { platform: 'web', isDesktop: false, isVSCode: isRecord(editorHost), label: 'web' },
    get files() {
      return (made.files ??= creators.files?.())
    },
    get notifications() {
      return (made.notifications ??= creators.notifications?.())
    },
    get push() {
      return (made.push ??= creators.push?.())
    },
    ...(isRecord(editorHost) ? (editorHost as Pick<RuntimeApis, 'vscode' | 'editor'>) : {}),
  }
}

// ---- reaching the set

let active: RuntimeApis | null = null

/** The mounted root publishes its set for code outside views, and withdraws it with null. */
export function setActiveRuntimeApis(apis: RuntimeApis | null): void {
  active = apis
}

export function getRuntimeApis(): RuntimeApis | null {
  return active
}

export const RuntimeApisContext = createContext<RuntimeApis | null>(null)

export function useRuntimeApis(): RuntimeApis {
  const apis = useContext(RuntimeApisContext)
  if (!apis) throw new Error('useRuntimeApis needs a RuntimeApisContext above it')
  return apis
}
