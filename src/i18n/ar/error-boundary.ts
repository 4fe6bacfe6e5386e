/*
 * Arabic texts for the notice that stands in place of a part of the window that failed, with its
 * buttons for details and copying.
 */
import type { Dictionary } from '../translate'

/**
 * The label of the component stack ends in a colon, because the stack is meant to follow it.
 */
export const errorBoundary: Dictionary = {
  'errorBoundary.title': 'توقف هذا الجزء من النافذة عن العمل',
  'errorBoundary.description': 'عملك محفوظ. حاول مرة أخرى، أو انسخ التفاصيل لإرفاقها ببلاغ.',
  'errorBoundary.actions.errorDetails': 'التفاصيل',
  'errorBoundary.actions.copy': 'نسخ التفاصيل',
  'errorBoundary.actions.copied': 'تم النسخ',
  'errorBoundary.state.unknownError': 'خطأ غير معروف',
  'errorBoundary.state.componentStackLabel': 'المكوّنات:',
}
