/*
 * Gathers what the decoration of Markdown needs into one memoized object: labels, wrap
 * preferences, the drawing of diagrams and the format for copying. Preferences that change how a
 * text looks are subscribed to, so a change gives a new object. The toggles and the copy format
 * read the store only when called, and so never renew it.
 */
import { useMemo } from 'react'
import { useI18n } from '../i18n/i18n-provider'
import { useUIStore } from '../shell/ui-store'
import type { ExpandedTheme } from '../theme/theme-definition'
import { useThemeSystem } from '../theme/theme-system'
import type { MarkdownDecorationContext, MarkdownLabels } from './decoration-context'
import { renderDiagram } from './diagrams/render-diagram'

export function useMarkdownTheme(): ExpandedTheme {
  return useThemeSystem().currentTheme
}

/** Keeps its identity while texts would be decorated the same. */
export function useMarkdownDecorationContext(theme: ExpandedTheme, onPreviewLoopback?: (url: string) => void): MarkdownDecorationContext {
  const labels = useMarkdownLabels()
  const codeBlockLineWrap = useUIStore((state) => state.codeBlockLineWrap)
  const tableCellWrap = useUIStore((state) => state.tableCellWrap)
  const diagramMode = useUIStore((state) => state.mermaidRenderingMode)
  // A caller has to pass the same onPreviewLoopback function each time. One written inline would
  // be new on every render, and the context with it.
  return useMemo(
    () => ({
      labels,
      codeBlockLineWrap,
      onToggleCodeBlockLineWrap: toggleCodeBlockLineWrap,
      tableCellWrap,
      onToggleTableCellWrap: toggleTableCellWrap,
      // This closure holds the mode and the theme, so both belong among the dependencies;
      // diagramLook names the same pair as a string that can be compared.
      renderMermaid: (source) => renderDiagram(source, diagramMode, theme),
      diagramLook: `${diagramMode} ${theme.metadata.id}`,
      onPreviewLoopback,
      // Asked at the moment of copying: a changed preference counts at once, though the context
      // stays the same object.
      getCopyFormat: () => (useUIStore.getState().copyMessagesAsPlainText ? 'plain' : 'markdown'),
    }),
    [labels, codeBlockLineWrap, tableCellWrap, diagramMode, theme, onPreviewLoopback],
  )
}

/** All of them anew with another language, and only then. */
function useMarkdownLabels(): MarkdownLabels {
  const { t } = useI18n()
  // The labels are one dependency of the context above, so they must keep their identity between
  // renders too.
  return useMemo(
    () => ({
      copy: t('markdownRenderer.code.actions.copyTitle'),
      copied: t('markdownRenderer.code.actions.copiedTitle'),
      enableCodeWrap: t('markdownRenderer.code.actions.enableWrapTitle'),
      disableCodeWrap: t('markdownRenderer.code.actions.disableWrapTitle'),
      enableTableWrap: t('markdownRenderer.table.actions.enableWrapTitle'),
      disableTableWrap: t('markdownRenderer.table.actions.disableWrapTitle'),
      taskDone: t('markdownRenderer.taskDone'),
      copyTable: t('markdownRenderer.table.actions.copyTitle'),
      downloadTable: t('markdownRenderer.table.actions.downloadTitle'),
      copyDiagram: t('markdownRenderer.mermaid.actions.copySourceTitle'),
      downloadDiagram: t('markdownRenderer.mermaid.actions.downloadSvgTitle'),
      zoomInDiagram: t('markdownRenderer.mermaid.actions.zoomInTitle'),
      zoomOutDiagram: t('markdownRenderer.mermaid.actions.zoomOutTitle'),
      resetDiagramView: t('markdownRenderer.mermaid.actions.resetViewTitle'),
      previewLabel: t('terminalView.preview.open'),
      previewTitle: t('terminalView.preview.openTitle'),
    }),
    [t],
  )
}

/** For functions that stay the same whatever the preference is. */
function toggleCodeBlockLineWrap(): void {
  // Reads the current value at the call instead of capturing it from a render, so the function can
  // live outside the hook and needs no place among the dependencies.
  const { codeBlockLineWrap, setCodeBlockLineWrap } = useUIStore.getState()
  setCodeBlockLineWrap(!codeBlockLineWrap)
}

function toggleTableCellWrap(): void {
  const { tableCellWrap, setTableCellWrap } = useUIStore.getState()
  setTableCellWrap(!tableCellWrap)
}
