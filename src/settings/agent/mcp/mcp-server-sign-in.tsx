import { useEffect, useState } from 'react'
import { useMcpStatusStore } from '../../../config/catalogues/mcp-status-store'
import { listSignInMethods, readIntegration, type SignInMethod } from '../../../config/models/accounts/integrations'
import { IntegrationSignIn } from '../providers/connecting/sign-in-methods'

type McpServerSignInProps = { serverName: string; integrationID: string; directory: string | null }

/** For a server that lets nobody in without an account. It is connected once the user has signed in. */
export function McpServerSignIn({ serverName, integrationID, directory }: McpServerSignInProps) {
  const [methods, setMethods] = useState<readonly SignInMethod[]>([])
  useEffect(() => {
    let isCurrent = true
    readIntegration(integrationID, directory).then(
      (integration) => isCurrent && setMethods(integration ? listSignInMethods(integration) : []),
      (error: unknown) => console.error('Failed to load MCP integrations:', error),
    )
    return () => {
      isCurrent = false
    }
  }, [integrationID, directory])
  return (
    <IntegrationSignIn
      integrationID={integrationID}
      name={serverName}
      methods={methods.filter(({ type }) => type === 'oauth')}
      directory={directory}
      onConnected={() => useMcpStatusStore.getState().connect(serverName, directory).catch(() => {})}
    />
  )
}
