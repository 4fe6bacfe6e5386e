/*
 * Arabic names of the languages, and the labels of the notifications.
 */
import type { Dictionary } from '../translate'

/**
 * Each language is named in Arabic, not in its own tongue. The fifteen names match English and the
 * fourteen languages that dictionaries.ts can load, so a new language there needs a name here as
 * well.
 */
export const common: Dictionary = {
  'common.language.english': 'الإنجليزية',
  'common.language.german': 'الألمانية',
  'common.language.french': 'الفرنسية',
  'common.language.dutch': 'الهولندية',
  'common.language.simplifiedChinese': 'الصينية (المبسطة)',
  'common.language.traditionalChinese': 'الصينية (التقليدية)',
  'common.language.ukrainian': 'الأوكرانية',
  'common.language.spanish': 'الإسبانية',
  'common.language.brazilianPortuguese': 'البرتغالية (البرازيل)',
  'common.language.korean': 'الكورية',
  'common.language.polish': 'البولندية',
  'common.language.japanese': 'اليابانية',
  'common.language.turkish': 'التركية',
  'common.language.arabic': 'العربية',
  'common.language.hebrew': 'العبرية',
  'common.toasts.label': 'الإشعارات',
  'common.toasts.close': 'إغلاق الإشعار',
}
