/*
 * Starts an agent session that is given the stored memories as a text list in its instructions.
 * Flagged entries are filtered out of that list, and the button is disabled when no others are
 * left. A press first reads the choice of model, then renders both prompts, then starts the work;
 * a failure on the way ends in a toast.
 */
import { useState } from 'react'
import { renderMagicPrompt } from '../../config/magic-prompts'
import type { AllMemory, MemoryEntry } from '../../contract/agent-memory'
import { useI18n } from '../../i18n/i18n-provider'
import { readFirstWish } from '../../kit/pickers/session-choice-rows'
import type { ScopeProject } from '../../sessions/directories/session-scope'
import { Button } from '../../ui/button'
import { toast } from '../../ui/toast'
import { startAgentWork } from '../work/start-agent-work'

/** What reads like somebody's orders is for the user to settle, not for an agent. */
const isTrusted = ({ flagged }: MemoryEntry) => !flagged

/**
 * Further lines of a body are indented to stay within their item: id 7, a fact "Port" with the
 * body "a\nb" gives "- [7] fact: Port", "  a", "  b".
 */
const listEntries = (entries: readonly MemoryEntry[]) =>
  entries.map(({ id, type, title, body }) => `- [${id}] ${type}: ${title}\n  ${body.replace(/\n/g, '\n  ')}`)

/**
 * A scope with nothing but flagged entries reads "- none", like an empty one.
 */
function describeMemory({ global, project }: Pick<AllMemory, 'global' | 'project'>): string {
  const part = (heading: string, entries: readonly MemoryEntry[]) => [heading, ...(entries.length > 0 ? listEntries(entries) : ['- none'])]
  return [...part('Everywhere:', global.filter(isTrusted)), '', ...part('In this project:', project.filter(isTrusted))].join('\n')
}

/** Has the agent go through what it remembers. */
export function TidyButton({ project, memory }: { project: ScopeProject; memory: Pick<AllMemory, 'global' | 'project'> }) {
  const { t } = useI18n()
  const [isStarting, setStarting] = useState(false)
  const tidy = async () => {
    const choice = readFirstWish(null)
    // Leaves before isStarting is set, so the button stays usable.
    if (!choice.providerID || !choice.modelID) return void toast.error(t('rightSidebar.contextNotesTodo.memory.tidy.noModel'))
    setStarting(true)
    try {
      // If either prompt can't be rendered, no session is started.
      const [prompt, instructions] = await Promise.all([
        renderMagicPrompt('memory.tidy.visible'),
        renderMagicPrompt('memory.tidy.instructions', { memory_entries: describeMemory(memory) }),
      ])
      const [title, notice] = [
        t('rightSidebar.contextNotesTodo.memory.tidy.sessionTitle'),
        t('rightSidebar.contextNotesTodo.memory.tidy.started'),
      ]
      await startAgentWork({ project, choice, isInWorktree: false, title, prompt, instructions, notice })
    } catch (error) {
      toast.failure(t('rightSidebar.contextNotesTodo.memory.tidy.failed'), error)
    } finally {
      // Also after a failure, or the button would stay disabled.
      setStarting(false)
    }
  }
  return (
    <Button
      variant="ghost"
      size="xs"
      className="pointer-coarse:h-9"
      disabled={isStarting || ![...memory.global, ...memory.project].some(isTrusted)}
      onClick={() => void tidy()}
    >
      {t('rightSidebar.contextNotesTodo.memory.tidy.action')}
    </Button>
  )
}
