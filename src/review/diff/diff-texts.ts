import { i18n } from '@pierre/diffs'
import { useEffect } from 'react'
import { useI18n } from '../../i18n/i18n-provider'

/** The words that the viewer writes between the lines. */
export function useDiffTexts(): void {
  const { t, locale } = useI18n()
  useEffect(() => {
    const lines = t('diffView.unchangedLines', { count: '#' })
    i18n.set({
      locale,
      messages: {
        unmodifiedLines: `{count, plural, one {${t('diffView.unchangedLine')}} other {${lines}}}`,
        unknownUnmodifiedLines: t('diffView.context.rest'),
        noNewlineAtEndOfFile: t('diffView.context.noLineEnd'),
        expandLine: t('diffView.context.wholeLine'),
      },
    })
  }, [t, locale])
}
