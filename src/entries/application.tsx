import '@fontsource/inter/latin-400.css'
import '@fontsource/inter/latin-600.css'
import { StrictMode, useEffect, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { setActiveRuntimeApis, type RuntimeApis } from '../runtime/apis'
import { installRuntimeSwitchReset } from '../runtime/switch-reset'
import './application.css'
import { followServer, type ServerFacts, type ServerLink } from './server-link'

export function mountApplication(apis: RuntimeApis): void {
  const root = document.getElementById('root')
  if (!root) throw new Error('Root element not found')
  setActiveRuntimeApis(apis)
  installRuntimeSwitchReset()
  createRoot(root).render(
    <StrictMode>
      <ConnectionPage />
    </StrictMode>,
  )
}

const sentences: Record<ServerLink['state'], string> = {
  connecting: 'Connecting',
  connected: 'Connected',
  lost: 'The server does not answer. This page reconnects by itself.',
  locked: 'This server asks for a password, and this page cannot sign in yet.',
}

/** Says which server and which agent this window works with, and whether they are there. */
function ConnectionPage() {
  const [{ state, facts }, setLink] = useState<ServerLink>({ state: 'connecting', facts: null })
  useEffect(() => followServer(setLink), [])
  return (
    <main className="connection" data-state={state}>
      <h1>Morvalen</h1>
      <p role="status" className="connection-state">
        {sentences[state]}
      </p>
      {facts && (
        <dl>
          <Fact name="Server" value={facts.address.replace(/^https?:\/\//, '')} version={facts.version} />
          <AgentFact agent={facts.agent} />
        </dl>
      )}
    </main>
  )
}

function AgentFact({ agent }: { agent: ServerFacts['agent'] }) {
  if (!agent) return <Fact name="Agent" value="Starting" />
  if (agent.needsVersion) {
    return <Fact name="Agent" value="OpenCode" version={agent.version} note={`Too old: version ${agent.needsVersion} or newer is needed.`} />
  }
  if (!agent.isDemonstration) return <Fact name="Agent" value="OpenCode" version={agent.version} />
  return (
    <Fact
      name="Agent"
      value="Demonstration agent"
      version={agent.version}
      note="It plays prepared runs. Start the server with OPENCODE_URL to work with your own OpenCode."
    />
  )
}

function Fact({ name, value, version, note }: { name: string; value: string; version?: string; note?: string }) {
  return (
    <div>
      <dt>{name}</dt>
      <dd>
        <span className="fact-value">{value}</span> {version}
        {note && <p>{note}</p>}
      </dd>
    </div>
  )
}
