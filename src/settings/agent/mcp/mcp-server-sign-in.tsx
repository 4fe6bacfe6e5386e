/*
 * Lets the user sign in to a server that asks for an account, then connects it. `useSignInMethods`
 * asks repeatedly for the ways to sign in: `methods` is null at first, empty once the search was
 * given up, and otherwise goes to `IntegrationSignIn`. After a sign-in the status store is told to
 * connect the server.
 */
import { useCallback, useEffect, useState } from 'react'
import { useMcpStatusStore } from '../../../config/catalogues/mcp-status-store'
import { listSignInMethods, readIntegration, type SignInMethod } from '../../../config/models/accounts/integrations'
import { useI18n } from '../../../i18n/i18n-provider'
import { pause } from '../../../lib/pause'
import { FailureLine } from '../../../ui/load-failure'
import { Spinner } from '../../../ui/spinner'
import { IntegrationSignIn } from '../providers/connecting/sign-in-methods'

type McpServerSignInProps = { serverName: string; integrationID: string; directory: string | null; startsByItself?: boolean }

/** For a server that lets nobody in without an account. It is connected once the user has signed in. */
export function McpServerSignIn({ serverName, integrationID, directory, startsByItself }: McpServerSignInProps) {
  const { t } = useI18n()
  const { methods, look } = useSignInMethods(integrationID, directory)
  if (methods === null) {
    return (
      <p role="status" className="flex items-center gap-2 px-3.5 py-2.5 text-muted-foreground">
        <Spinner className="size-3.5" />
        {t('settings.mcp.page.signIn.looking')}
      </p>
    )
  }
  if (methods.length === 0)
    return (
      <FailureLine className="px-3.5 py-2.5" onTryAgain={look}>
        {t('settings.mcp.page.signIn.none')}
      </FailureLine>
    )
  return (
    <IntegrationSignIn
      integrationID={integrationID}
      name={serverName}
      methods={methods}
      directory={directory}
      startsByItself={startsByItself}
      onConnected={() =>
        useMcpStatusStore
          .getState()
          .connect(serverName, directory)
          .catch(() => {})
      }
    />
  )
}

/**
 * Eight tries have seven pauses of 750 between them, so the wait is 5250 and the time of the
 * requests before the search is given up.
 */
const mostAttempts = 8
const attemptPause = 750

/** OpenCode learns them from the server, which may take a moment. Null: it is still being asked. */
function useSignInMethods(integrationID: string, directory: string | null) {
  const [methods, setMethods] = useState<readonly SignInMethod[] | null>(null)
  const [round, setRound] = useState(0)
  useEffect(() => {
    // Belongs to one run of the effect. The cleanup clears it, so that a late answer for an
    // earlier server or round is dropped and its loop ends.
    let isCurrent = true
    const read = async () => {
      // A failed request is logged and counts as no methods found, so the loop simply tries again.
      const integration = await readIntegration(integrationID, directory).catch((error: unknown) => {
        console.error('Failed to load MCP integrations:', error)
        return null
      })
      return integration ? listSignInMethods(integration).filter(({ type }) => type === 'oauth') : []
    }
    const look = async () => {
      for (let attempt = 1; isCurrent; attempt += 1) {
        const found = await read()
        // An empty result is set on the last try alone. Setting it earlier would show the failure
        // while there are tries left.
        if (isCurrent && (found.length > 0 || attempt === mostAttempts)) return setMethods(found)
        await pause(attemptPause)
      }
    }
    void look()
    return () => {
      isCurrent = false
    }
  }, [integrationID, directory, round])
  // Null brings back the spinner, and the higher round makes the effect run again with its
  // attempts counted from 1.
  const look = useCallback(() => {
    setMethods(null)
    setRound((last) => last + 1)
  }, [])
  return { methods, look }
}
