import { useEffect, useState } from 'react'
import { canElementsLoad, loadableAddress } from '../../../runtime/loadable-address'
import type { SentFile } from './sent-files'

const isOnServer = ({ isImage, url }: SentFile) => isImage && url !== '' && !/^(data|blob):/.test(url)

/** The files with addresses under which their pictures can be shown, also where the server is reached through the relay. */
export function useLoadableFiles(files: SentFile[]): SentFile[] {
  const [loaded, setLoaded] = useState<{ of: SentFile[]; files: SentFile[] } | null>(null)
  const mustLoad = !canElementsLoad() && files.some(isOnServer)
  useEffect(() => {
    if (!mustLoad) return undefined
    let isWanted = true
    const load = async (file: SentFile) => (isOnServer(file) ? { ...file, url: await loadableAddress(file.url).catch(() => '') } : file)
    void Promise.all(files.map(load)).then((ready) => isWanted && setLoaded({ of: files, files: ready }))
    return () => {
      isWanted = false
    }
  }, [files, mustLoad])
  if (!mustLoad) return files
  return loaded?.of === files ? loaded.files : files.filter((file) => !isOnServer(file))
}
