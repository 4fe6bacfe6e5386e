import { z } from 'zod'
import { normalizeCandidatePath } from '../../lib/paths'
import { getRuntimeKey } from '../../runtime/endpoint'
import { isMiniChatWindow } from '../../runtime/platform'
import { readJson, readText, writeText } from '../../runtime/browser-storage'
import type { NewSessionDraft } from '../session-ui-store'

// Windows side by side each have their own last draft, and a window that has none yet goes on with the newest.

/** Where the last draft was meant to go: the next one begins there. */
export type LastDraftTarget = { projectId: string | null; directory: string | null; target: NewSessionDraft['target'] | null }

/** Each server has projects of its own. */
const storageKey = () => `mv.chatInput.lastDraftTarget.${getRuntimeKey()}`

const storedTarget = z.object({
  projectId: z.string().nullable().catch(null),
  directory: z.string().nullable().catch(null).transform(normalizeCandidatePath),
  target: z.enum(['chat', 'project']).nullable().catch(null),
})

export function readLastDraftTarget(): LastDraftTarget | null {
  return storedTarget.safeParse(readJson(storageKey(), 'sessionStorage') ?? readJson(storageKey())).data ?? null
}

export function writeLastDraftTarget({ projectId, directory, target }: LastDraftTarget): void {
  if (isMiniChatWindow()) return
  const text = JSON.stringify({ projectId, directory, target })
  writeText(storageKey(), text, 'sessionStorage')
  writeText(storageKey(), text)
}

// Where the last draft of a project was, also when nobody chose that place.

const folderKey = (projectId: string) => `mv.chatInput.lastDraftFolder.${getRuntimeKey()}.${projectId}`

export function readLastDraftFolder(projectId: string): string | null {
  if (isMiniChatWindow()) return null
  const key = folderKey(projectId)
  return normalizeCandidatePath(readText(key, 'sessionStorage') ?? readText(key))
}

export function writeLastDraftFolder(projectId: string, directory: string): void {
  if (isMiniChatWindow()) return
  writeText(folderKey(projectId), directory, 'sessionStorage')
  writeText(folderKey(projectId), directory)
}
