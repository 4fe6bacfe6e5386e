/*
 * Arabic texts for the question asked before a link opens in another app. The keys are those of
 * the English notices.
 */
import type { Dictionary } from '../translate'

/**
 * {scheme} must stay as it is spelled, since it is a slot for a value; descriptionPlain is the
 * wording that needs no scheme.
 */
export const chat: Dictionary = {
  'chat.appLink.confirm.title': 'هل تريد فتح هذا الرابط في تطبيق آخر؟',
  'chat.appLink.confirm.description': 'سيفتحه التطبيق المسؤول عن روابط {scheme}.',
  'chat.appLink.confirm.descriptionPlain': 'سيفتحه تطبيق آخر على هذا الجهاز.',
  'chat.appLink.confirm.cancel': 'إلغاء',
  'chat.appLink.confirm.trustAndOpen': 'افتح هذه الروابط دائمًا',
  'chat.appLink.confirm.open': 'فتح',
}
