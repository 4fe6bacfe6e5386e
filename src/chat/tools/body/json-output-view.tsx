/*
 * Shows a parsed JSON value as a summary, a tree or raw text, with a button for each mode and one
 * to copy. The mode lives in the UI store rather than in the component, so it outlasts the box
 * that set it. The summary and the tree draw from `data`, while the raw view and the copy button
 * take `renderedOutput`, so the copied text is the same whichever view is open.
 */
import { useI18n } from '../../../i18n/i18n-provider'
import { useUIStore } from '../../../shell/ui-store'
import { JsonTree } from '../../../ui/json-tree/json-tree'
import { JsonValueSummary } from '../outputs/json-value-summary'
import { SmallIconButton } from '../../../ui/small-icon-button'
import { ToolOutputSurface } from './output-surface'
import { CopyOutputButton, OutputCode } from './output-text'

/**
 * A mode added here also needs its own branch in the markup below, or choosing it leaves the box
 * empty.
 */
const modes = [
  { mode: 'summary', icon: 'list-unordered', label: 'chat.toolPart.showNavigableJson' },
  { mode: 'formatted', icon: 'node-tree', label: 'chat.toolPart.showFormattedJson' },
  { mode: 'raw', icon: 'code-box', label: 'chat.toolPart.showRawJson' },
] as const

/** The chosen view holds for all JSON outputs. */
export function JsonOutputView({ data, renderedOutput }: { data: object; renderedOutput: string }) {
  const { t } = useI18n()
  const chosen = useUIStore((state) => state.toolJsonViewMode)
  const choose = useUIStore((state) => state.setToolJsonViewMode)
  const controls = (
    <>
      {modes.map(({ mode, icon, label }) => (
        <SmallIconButton key={mode} icon={icon} label={t(label)} isPressed={mode === chosen} onPress={() => choose(mode)} />
      ))}
      <CopyOutputButton output={renderedOutput} />
    </>
  )
  return (
    <ToolOutputSurface label={t('chat.toolPart.output')} className="min-h-9 pointer-coarse:pt-8" controls={controls}>
      {chosen === 'summary' && (
        <div className="px-3 py-1.5">
          <JsonValueSummary value={data} />
        </div>
      )}
      {chosen === 'formatted' && <JsonTree data={data} initiallyExpandedDepth={1} maxHeight="min(400px, 60vh)" className="py-2" />}
      {chosen === 'raw' && <OutputCode code={renderedOutput} language="json" />}
    </ToolOutputSurface>
  )
}
