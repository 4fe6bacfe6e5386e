import { i18n } from '@pierre/diffs'
import { useEffect } from 'react'
import { useI18n } from '../../i18n/i18n-provider'

/** The words that the viewer writes between the lines. */
export function useDiffTexts(): void {
  const { t, locale } = useI18n()
  useEffect(() => {
    const several = t('diffView.unchangedLines')
    const one = t('diffView.unchangedLine')
    i18n.set({
      locale,
      messages: {
        // The viewer knows plural forms as well.
        unmodifiedLines: several.includes(', plural,')
          ? several
          : `{count, plural, one {${one}} other {${several.replace('{count}', '#')}}}`,
        unknownUnmodifiedLines: t('diffView.context.rest'),
        noNewlineAtEndOfFile: t('diffView.context.noLineEnd'),
        expandLine: t('diffView.context.wholeLine'),
      },
    })
  }, [t, locale])
}
