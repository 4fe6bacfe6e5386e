/*
 * Draws up to two boxes for a script call: the source from its input and the calls listed in its
 * metadata. Each box is left out when it has nothing to show, so the result may be empty.
 */
import { useI18n } from '../../../i18n/i18n-provider'
import type { ToolInput, ToolMetadata } from '../../../runtime/opencode/records'
import { getScriptCalls, getScriptSource } from '../../../runtime/opencode/tool-calls/tool-call-readers'
import { ToolOutputSurface } from './output-surface'
import { OutputCode } from './output-text'

/** A script of the agent, and the tools it has called so far. */
export function ScriptSource({ input, metadata }: { input: ToolInput; metadata: ToolMetadata | undefined }) {
  const { t } = useI18n()
  const source = getScriptSource(input)
  // A failed call is marked by the colour of its name alone and a completed one not at all; any
  // other status is written out beside it. An input that is a string is shown as it is, while
  // others become JSON cut to 300 characters. `JSON.stringify` returns undefined for an undefined
  // input, hence the optional chaining before `slice`.
  const calls = getScriptCalls(metadata)
  return (
    <>
      {source && (
        <ToolOutputSurface label={t('chat.toolPart.input')} maxHeightClass="max-h-60">
          <OutputCode code={source} language="javascript" />
        </ToolOutputSurface>
      )}
      {calls.length > 0 && (
        <ToolOutputSurface label={t('chat.toolPart.scriptCalls')} maxHeightClass="max-h-60" className="px-3 py-2">
          <p className="text-meta font-medium text-muted-foreground">{t('chat.toolPart.scriptCalls')}</p>
          {calls.map(({ tool, status, input: given }, index) => (
            <p key={index} dir="ltr" className="flex items-baseline gap-2 font-mono text-meta leading-5">
              <span className={status === 'error' ? 'text-error' : undefined}>{tool}</span>
              {status && status !== 'error' && status !== 'completed' && <span className="font-sans text-muted-foreground">{status}</span>}
              <span className="truncate text-muted-foreground">
                {typeof given === 'string' ? given : JSON.stringify(given)?.slice(0, 300)}
              </span>
            </p>
          ))}
        </ToolOutputSurface>
      )}
    </>
  )
}
