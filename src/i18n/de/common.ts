/*
 * German names of the languages, and the labels of the notifications.
 */
import type { Dictionary } from '../translate'

/**
 * Names are in German for each language, so Japanese reads "Japanisch". The variants of Chinese
 * and Portuguese carry theirs in brackets, which keeps the two kinds of Chinese apart in a list.
 */
export const common: Dictionary = {
  'common.language.english': 'Englisch',
  'common.language.german': 'Deutsch',
  'common.language.french': 'Französisch',
  'common.language.dutch': 'Niederländisch',
  'common.language.simplifiedChinese': 'Chinesisch (vereinfacht)',
  'common.language.traditionalChinese': 'Chinesisch (traditionell)',
  'common.language.ukrainian': 'Ukrainisch',
  'common.language.spanish': 'Spanisch',
  'common.language.brazilianPortuguese': 'Portugiesisch (Brasilien)',
  'common.language.korean': 'Koreanisch',
  'common.language.polish': 'Polnisch',
  'common.language.japanese': 'Japanisch',
  'common.language.turkish': 'Türkisch',
  'common.language.arabic': 'Arabisch',
  'common.language.hebrew': 'Hebräisch',
  'common.toasts.label': 'Hinweise',
  'common.toasts.close': 'Hinweis schließen',
}
