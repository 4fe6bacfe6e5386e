/*
 * Loads a font from an address under a family name of its own and shows samples of it: one
 * sentence in several sizes, then rows of characters. The font is registered with the whole
 * document for as long as the component shows it. Loading ends in one of two outcomes, which
 * decide between the samples and a notice of failure.
 */
import { useEffect, useId, useState } from 'react'
import { formatFileSize } from '../../i18n/file-size'
import { useI18n } from '../../i18n/i18n-provider'
import { Placeholder } from '../../ui/placeholder'
import { ArtifactInfoBar } from './artifact-info-bar'

const sampleSizes = [12, 16, 20, 28, 36, 48, 64]
const sampleCharacters = [
  'ABCDEFGHIJKLMNOPQRSTUVWXYZ',
  'abcdefghijklmnopqrstuvwxyz',
  '0123456789',
  '.,:;!?¿¡ “quotes” ‘quotes’ «quotes» – — …',
  '@#$€£¥%&*()[]{}<>/\\|+-=×÷',
  'ÀÁÂÃÄÅÆÇÈÉÊËÌÍÎÏÑÒÓÔÖØŒßÙÚÛÜŸ',
  'ΑΒΓΔΕΖΗΘ αβγδεζηθ',
  'АБВГДЕЖЗ абвгдежз',
]

type FontFilePreviewProps = { src: string; name: string; sizeBytes: number | undefined }

/** Shows a font in all sizes. */
export function FontFilePreview({ src, name, sizeBytes }: FontFilePreviewProps) {
  const { t } = useI18n()
  // The id keeps several previews from sharing a family. Signs other than letters, digits and
  // underscores are dropped, as they would not fit a plain font name.
  const family = `mv-preview-${useId().replace(/\W/g, '')}`
  // The outcome is stored with its address. When another file comes, the old outcome no longer
  // matches, so the loading state shows without a reset.
  const [outcome, setOutcome] = useState({ src: '', isReady: false })

  useEffect(() => {
    let isWanted = true
    // A double quote in the address would end the CSS string early, so it is written as %22.
    const font = new FontFace(family, `url("${src.replaceAll('"', '%22')}")`)
    document.fonts.add(font)
    // After the cleanup a late result is ignored, so an earlier font can't replace the outcome of
    // the current one.
    const settle = (isReady: boolean) => isWanted && setOutcome({ src, isReady })
    font.load().then(
      () => settle(true),
      () => settle(false),
    )
    return () => {
      isWanted = false
      // The document's set of fonts outlives the component, so the font has to be taken out by
      // hand.
      document.fonts.delete(font)
    }
  }, [family, src])

  return (
    <div className="flex h-full min-h-0 flex-col">
      <ArtifactInfoBar items={[name, formatFileSize(sizeBytes)]} />
      {outcome.src !== src ? (
        <Placeholder isBusy>{t('common.loading')}…</Placeholder>
      ) : !outcome.isReady ? (
        <Placeholder isFailure>{t('filesView.artifact.font.loadFailed')}</Placeholder>
      ) : (
        // A region that scrolls needs the focus to be scrolled without a mouse.
        <div
          tabIndex={0}
          role="region"
          aria-label={name}
          className="min-h-0 flex-1 overflow-auto p-4 -outline-offset-2"
          style={{ fontFamily: `"${family}"` }}
        >
          {sampleSizes.map((size) => (
            <p key={size} className="flex items-baseline gap-3 py-1 leading-tight">
              <span className="w-6 shrink-0 text-end font-sans text-micro text-muted-foreground">{size}</span>
              <span className="whitespace-nowrap" style={{ fontSize: size }}>
                {t('filesView.artifact.font.sample')}
              </span>
            </p>
          ))}
          <div dir="ltr" className="mt-4 border-t pt-4 text-[1.25rem] leading-relaxed">
            {sampleCharacters.map((line) => (
              <p key={line}>{line}</p>
            ))}
          </div>
        </div>
      )}
    </div>
  )
}
