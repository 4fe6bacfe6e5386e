/*
 * Tells the user that the folder of a space's project was not found and offers the folders that
 * may take its place. The candidates come from the server. Clicking one sends its path back to the
 * same address, and then the spaces are refreshed, so the new state reaches the page through the
 * store and not through this component.
 */
import { useCallback, useState } from 'react'
import { z } from 'zod'
import { spaceHomes, type SpaceEntry } from '../../contract/spaces'
import { useI18n } from '../../i18n/i18n-provider'
import { useRead } from '../../kit/use-read'
import { formatPathForDisplay } from '../../lib/paths'
import { callServer } from '../../runtime/call-server'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { Button } from '../../ui/button'
import { toast } from '../../ui/toast'
import { refreshSpaces } from '../state/spaces-store'

/** The folder of a space's project is gone. It may only have another name: then the user says which one. */
export function MissingFolder({ space: { id } }: { space: SpaceEntry }) {
  const { t } = useI18n()
  const home = useDirectoryStore((state) => state.homeDirectory)
  const [isBusy, setBusy] = useState(false)
  const address = `/api/spaces/${id}/homes`
  // Until there is a value, only the warning is shown. An empty list is an answer of its own: it
  // gets the text for no candidates, and no buttons.
  const { value: homes } = useRead(useCallback((signal: AbortSignal) => callServer(address, spaceHomes, { signal }), [address]))
  const choose = async (projectDirectory: string) => {
    setBusy(true)
    try {
      await callServer(address, z.null(), { method: 'PUT', body: { projectDirectory } })
      // Awaited inside the try, so the buttons stay disabled until the refresh has settled, and an
      // error from it ends in the same toast as a refused choice.
      await refreshSpaces()
    } catch (error) {
      toast.failure(t('spaces.homes.failed'), error)
    } finally {
      setBusy(false)
    }
  }
  return (
    <div className="flex min-w-0 flex-col items-start gap-1 text-meta">
      <p className="text-warning">{t('spaces.row.folderNotFound')}</p>
      {homes && <p className="text-muted-foreground">{t(homes.length > 0 ? 'spaces.homes.choose' : 'spaces.homes.none')}</p>}
      {homes?.map((path) => (
        <Button
          key={path}
          type="button"
          variant="outline"
          size="xs"
          disabled={isBusy}
          className="max-w-full"
          onClick={() => void choose(path)}
        >
          <bdi dir="ltr" className="truncate font-mono">
            {formatPathForDisplay(path, home)}
          </bdi>
        </Button>
      ))}
    </div>
  )
}
