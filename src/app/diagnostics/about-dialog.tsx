/*
 * Shows the logo and the versions of Morvalen and OpenCode in a dialog that the UI store opens and
 * closes. Both versions come from the server's facts and keep three states on the way down to
 * VersionLine: still being read, known, or known to nobody.
 */
import { useI18n } from '../../i18n/i18n-provider'
import type { TranslationKey } from '../../i18n/translate'
import { readShellVersion } from '../../shell/updates/update-actions'
import { useUIStore } from '../../shell/ui-store'
import { Dialog, DialogContent, DialogTitle } from '../../ui/dialogs/dialog'
import { AnimatedLogo } from '../../ui/icons/animated-logo'
import { Spinner } from '../../ui/spinner'
import { useServerFacts } from '../updates/about/server-facts'

export function AboutDialog() {
  const { t } = useI18n()
  const isOpen = useUIStore((state) => state.isAboutDialogOpen)
  const setOpen = useUIStore((state) => state.setAboutDialogOpen)
  const [facts] = useServerFacts()
  // Facts that are null could not be had, so the shell's own version steps in. While they are
  // undefined the result is too, and the line shows a spinner.
  const morvalen = facts === null ? (readShellVersion() ?? null) : facts?.system.morvalenVersion
  return (
    <Dialog open={isOpen} onOpenChange={(open) => setOpen(open)}>
      <DialogContent className="max-w-xs items-center text-center">
        <AnimatedLogo width={64} height={64} />
        <DialogTitle className="sm:ps-6">Morvalen</DialogTitle>
        <div className="flex flex-col gap-1 text-muted-foreground tabular-nums select-text">
          <VersionLine textKey="aboutDialog.morvalenVersionLabel" version={morvalen} />
          <VersionLine textKey="aboutDialog.openCodeVersionLabel" version={facts && facts.openCodeVersion} />
        </div>
        <p className="text-meta text-muted-foreground">{t('aboutDialog.footerNote')}</p>
      </DialogContent>
    </Dialog>
  )
}

/**
 * A character that no translated text contains, so it can mark the place of the version.
 */
const gap = '\0'

/** The version is undefined while it is read, and null when nobody knows it. */
function VersionLine({ textKey, version }: { textKey: TranslationKey; version: string | null | undefined }) {
  const { t } = useI18n()
  // A blank version counts as unknown too: two spaces trim to an empty string.
  if (version !== undefined) return <p>{t(textKey, { version: version?.trim() || t('settings.morvalen.about.state.unknown') })}</p>
  // Splitting at the mark lets the spinner stand wherever the language puts the version. "Core
  // {version} here" gives "Core " and " here".
  const [before, after] = t(textKey, { version: gap }).split(gap)
  return (
    <p className="flex items-center justify-center gap-1">
      {before}
      <Spinner className="size-3.5" />
      {after}
    </p>
  )
}
