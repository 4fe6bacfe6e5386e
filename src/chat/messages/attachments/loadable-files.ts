import { useEffect, useMemo, useState } from 'react'
import { sentFilePath } from '../../../contract/opencode'
import { pause } from '../../../lib/pause'
import { isTransientNetworkError } from '../../../runtime/opencode/errors'
import { isOnlyOnServer } from '../../../runtime/opencode/sent-files'
import { canElementsLoad, loadableAddress } from '../../../runtime/loadable-address'
import { signedAsset } from '../../../runtime/signed-asset'
import { ensureRealtimeAuthToken, hasFreshUrlToken } from '../../../runtime/url-token'
import { fileUrlPath } from '../message-parts'
import type { SentFile } from './sent-files'

/** No browser opens a picture of the agent's machine, but this server does. It also keeps the large ones that came with prompts. */
const isOnServer = ({ isImage, url }: SentFile) => isImage && (url.startsWith('file://') || isOnlyOnServer(url))
/** By the time of another message the file may hold another picture, which the browser only sees at another address. */
const addressOf = ({ url, messageID }: SentFile) =>
  isOnlyOnServer(url)
    ? signedAsset(sentFilePath, new URLSearchParams(url.slice(sentFilePath.length)))
    : signedAsset('/api/fs/raw', { path: fileUrlPath(url), content: messageID })

/** In milliseconds. */
const untilNextTry = 1_000

/** Waits while the line is broken. Empty when the server doesn't have the file. */
export async function findAddress(find: () => Promise<string>): Promise<string> {
  for (;;) {
    try {
      return await find()
    } catch (error) {
      if (!isTransientNetworkError(error)) return ''
      await pause(untilNextTry)
    }
  }
}

type LoadableFiles = { files: SentFile[]; isAwaited(file: SentFile): boolean; renewAddresses(): void }

/**
 * The files with addresses under which their pictures can be shown. `isAwaited`: there is none yet. `renewAddresses`: for when one
 * fails, since they run out.
 */
export function useLoadableFiles(files: SentFile[]): LoadableFiles {
  const [loaded, setLoaded] = useState<{ of: SentFile[]; files: SentFile[] } | null>(null)
  const [round, setRound] = useState(0)
  const known = useMemo(() => {
    if (!files.some(isOnServer)) return files
    return hasFreshUrlToken() && canElementsLoad()
      ? files.map((file) => (isOnServer(file) ? { ...file, url: addressOf(file) } : file))
      : null
  }, [files])
  const mustLoad = files.some(isOnServer) && (known === null || round > 0)
  useEffect(() => {
    if (!mustLoad) return undefined
    let isWanted = true
    const load = async (file: SentFile) =>
      isOnServer(file) ? { ...file, url: await findAddress(() => loadableAddress(addressOf(file))) } : file
    void ensureRealtimeAuthToken()
      .catch(() => {})
      .then(() => Promise.all(files.map(load)))
      .then((ready) => isWanted && setLoaded({ of: files, files: ready }))
    return () => {
      isWanted = false
    }
  }, [files, mustLoad, round])
  const shown = loaded?.of === files ? loaded.files : known
  return { files: shown ?? files, isAwaited: (file) => !shown && isOnServer(file), renewAddresses: () => setRound((count) => count + 1) }
}
