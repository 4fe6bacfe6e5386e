import { sentFilePath } from '../../contract/opencode'
import { readRefusal } from '../call-server'
import { runtimeFetch } from '../request'

// The long files of prompts stay on the server until somebody looks at them, or sends them again.

export const isOnlyOnServer = (url: string): boolean => url.startsWith(sentFilePath)

export async function readSentFile(url: string): Promise<Blob> {
  const answer = await runtimeFetch(url)
  if (!answer.ok) throw await readRefusal(answer)
  return answer.blob()
}
