import '../theme/styles.css'
import { StrictMode, useEffect, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { LocaleProvider } from '../i18n/i18n-provider'
import { setActiveRuntimeApis, type RuntimeApis } from '../runtime/apis'
import { installRuntimeSwitchReset } from '../runtime/switch-reset'
import { initializeSharedPreferences } from '../shell/shared-preferences'
import { AppFontProvider, useAppFontEffects } from '../theme/app-fonts'
import { ThemeSystemProvider } from '../theme/theme-system'
import { followServer, type ServerFacts, type ServerLink } from './server-link'

export function mountApplication(apis: RuntimeApis): void {
  const root = document.getElementById('root')
  if (!root) throw new Error('Root element not found')
  setActiveRuntimeApis(apis)
  installRuntimeSwitchReset()
  initializeSharedPreferences({ logLabel: '[main]' })
  createRoot(root).render(
    <StrictMode>
      <LocaleProvider>
        <ThemeSystemProvider>
          <AppFontProvider>
            <ConnectionPage />
          </AppFontProvider>
        </ThemeSystemProvider>
      </LocaleProvider>
    </StrictMode>,
  )
}

const sentences: Record<ServerLink['state'], string> = {
  connecting: 'Connecting',
  connected: 'Connected',
  lost: 'The server does not answer. This page reconnects by itself.',
  locked: 'This server asks for a password, and this page cannot sign in yet.',
}

const stateColors: Record<ServerLink['state'], string> = {
  connecting: 'bg-border-strong',
  connected: 'bg-success',
  lost: 'bg-warning',
  locked: 'bg-warning',
}

/** Says which server and which agent this window works with, and whether they are there. */
function ConnectionPage() {
  useAppFontEffects()
  const [{ state, facts }, setLink] = useState<ServerLink>({ state: 'connecting', facts: null })
  useEffect(() => followServer(setLink), [])
  return (
    <main className="mx-auto flex min-h-dvh max-w-116 flex-col justify-center px-5 pt-8 pb-[12vh]">
      <h1 className="text-title font-semibold tracking-tight">Morvalen</h1>
      <p role="status" className="mt-1 flex gap-2 text-muted-foreground">
        <span className={`mt-1.5 size-2 shrink-0 rounded-full ${stateColors[state]}`} />
        {sentences[state]}
      </p>
      {facts && (
        // What the server said before it went away is only a memory.
        <dl className={`mt-5 divide-y rounded-xl border bg-muted ${state === 'connected' ? '' : 'text-muted-foreground'}`}>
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
    <div className="grid grid-cols-[4rem_1fr] gap-3 px-3.5 py-3">
      <dt className="text-muted-foreground">{name}</dt>
      <dd className="min-w-0 wrap-anywhere">
        <span className="me-1 font-semibold">{value}</span> <span className="text-muted-foreground">{version}</span>
        {note && <p className="mt-0.5 text-muted-foreground">{note}</p>}
      </dd>
    </div>
  )
}
