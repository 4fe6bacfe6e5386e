import { useState } from 'react'
import type { McpServerDraft } from '../../../config/catalogues/mcp-servers'
import { useI18n } from '../../../i18n/i18n-provider'
import { Textarea } from '../../../ui/textarea'
import { SettingsCard } from '../../../kit/settings/settings-card'
import { parseMcpServerImport } from './mcp-import'

/** Fills the form in as soon as the text is complete. */
export function ImportCard({ onImport }: { onImport: (fields: Partial<McpServerDraft>) => void }) {
  const { t } = useI18n()
  const [text, setText] = useState('')
  const result = text.trim() ? parseMcpServerImport(text) : null
  const problem = result && !result.ok ? result.problem : null
  const read = (next: string) => {
    const found = parseMcpServerImport(next)
    if (!found.ok) return setText(next)
    setText('')
    onImport({ ...found.fields, ...(found.name && { name: found.name }) })
  }
  return (
    <SettingsCard title={t('settings.mcp.import.title')} description={t('settings.mcp.import.description')} settingsItem="mcp.create">
      <div className="flex flex-col gap-2 p-3.5">
        <Textarea
          dir="ltr"
          aria-label={t('settings.mcp.import.title')}
          hasError={problem !== null}
          placeholder={'{\n  "mcpServers": { … }\n}'}
          value={text}
          className="font-mono text-code leading-5"
          onChange={(event) => read(event.target.value)}
        />
        {problem && (
          <p role="status" className="text-meta text-error">
            {t(problem.key, problem.params)}
          </p>
        )}
      </div>
    </SettingsCard>
  )
}
