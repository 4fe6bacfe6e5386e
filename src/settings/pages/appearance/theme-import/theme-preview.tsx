/*
 * Draws a small picture of a chat, with a side bar, a question, an answer and a piece of code,
 * from the colours of the theme it is given. The colours go in as inline styles and the classes
 * carry the layout, because colour classes would follow the theme of the page. It keeps no state
 * and is hidden from screen readers, so it may only repeat what is also told elsewhere.
 */
import { useI18n } from '../../../../i18n/i18n-provider'
import type { ExpandedTheme } from '../../../../theme/theme-definition'

/** A chat in the colours of a theme that isn't the one of the page. */
export function ThemePreview({ theme: { colors } }: { theme: ExpandedTheme }) {
  const { t } = useI18n()
  // `chat` may be absent, and each of its colours may be too. The question then falls back to
  // `surface.elevated` and `surface.foreground`, each on its own, so a theme can set just one of
  // the two.
  const { surface, primary, interactive, chat, syntax } = colors
  // `base` colours the code word by word; `highlights` gives the background of the line that is
  // drawn as added in a diff.
  const { base, highlights } = syntax
  // A bar in place of a line of text. The width is a share of the column, so '60%' fills three
  // fifths of it. A span takes a width and height here only because its parent is a flex
  // container; in running text it would collapse.
  const line = (width: string, color = surface.mutedForeground) => (
    <span className="h-1 rounded-full opacity-70" style={{ width, background: color }} />
  )
  return (
    <div
      aria-hidden
      className="flex h-40 overflow-hidden text-micro select-none"
      style={{ background: surface.background, color: surface.foreground }}
    >
      <div className="flex w-1/4 flex-col gap-2 border-e p-2.5" style={{ background: surface.muted, borderColor: interactive.border }}>
        {line('80%', surface.foreground)}
        {line('60%')}
        {line('70%')}
        {line('50%')}
        <span className="mt-auto h-3 w-3/5 rounded-sm" style={{ background: primary.base }} />
      </div>
      <div className="flex min-w-0 grow flex-col gap-2 p-2.5">
        <p
          className="max-w-full self-end truncate rounded-md px-2 py-1"
          style={{ background: chat?.userMessageBackground ?? surface.elevated, color: chat?.userMessage ?? surface.foreground }}
        >
          {t('settings.themeImport.preview.question')}
        </p>
        <p className="line-clamp-2">{t('settings.themeImport.preview.answer')}</p>
        <pre
          dir="ltr"
          className="mt-auto overflow-hidden rounded-sm border font-mono leading-4"
          style={{ background: base.background, borderColor: interactive.border, color: base.foreground }}
        >
          <span className="block px-2" style={{ color: base.comment }}>
            {'// session'}
          </span>
          <span className="block px-2" style={{ background: highlights.diffAddedBackground }}>
            <span style={{ color: base.keyword }}>await</span> <span style={{ color: base.function }}>renew</span>(
            <span style={{ color: base.string }}>{"'token'"}</span>, <span style={{ color: base.number }}>60</span>)
          </span>
        </pre>
      </div>
    </div>
  )
}
