/*
 * Shows why spaces can't run on this machine, with a button to check again, and below it the
 * remedy if there is one. A remedy of the kind "page" becomes a button that opens its address;
 * other kinds show an explanation and a command to copy.
 */
import type { SpacePlace } from '../../contract/spaces'
import { useI18n } from '../../i18n/i18n-provider'
import { openExternalLink } from '../../ui/external-link'
import { LinkButton } from '../../ui/link-button'
import { useCopyText } from '../../ui/use-copied'

/**
 * The message stands alone if there is no remedy. The check itself is the parent's work.
 */
type PlaceProblemProps = { message: string; remedy?: SpacePlace['setup']['remedy']; onCheck(): void }

/** Why no space can run here, and what the user can do about it. */
export function PlaceProblem({ message, remedy, onCheck }: PlaceProblemProps) {
  const { t } = useI18n()
  // The flag switches the label of the copy button; the command stays visible for copying by hand.
  const [isCopied, copy] = useCopyText()
  return (
    <div className="flex min-w-0 flex-col gap-1.5">
      <p role="alert" className="text-error">
        {message}{' '}
        <LinkButton type="button" onClick={onCheck}>
          {t('spaces.place.recheck')}
        </LinkButton>
      </p>
      {remedy?.kind === 'page' && (
        <LinkButton type="button" className="self-start" onClick={() => void openExternalLink(remedy.url)}>
          {t('spaces.place.page')}
        </LinkButton>
      )}
      {remedy && remedy.kind !== 'page' && (
        <>
          <p>{t(`spaces.place.${remedy.kind}`)}</p>
          <p className="flex items-center gap-2 rounded-md border px-2 py-1">
            <code dir="ltr" className="min-w-0 grow overflow-x-auto text-start font-mono text-meta whitespace-nowrap">
              {remedy.command}
            </code>
            <LinkButton type="button" className="shrink-0" onClick={() => copy(remedy.command)}>
              {t(isCopied ? 'spaces.place.copied' : 'spaces.place.copy')}
            </LinkButton>
          </p>
        </>
      )}
    </div>
  )
}
