/*
 * Arabic texts for bringing a session back, and for having a model write its title.
 */
import type { Dictionary } from '../translate'

/**
 * The pronouns in relocatedDescription are feminine and refer to the session named in
 * relocatedTitle, so the two belong together. {project} takes the place where the session works
 * now. The texts under aiRename cover the steps of the work and the reasons why no title can be
 * written.
 */
export const sessions: Dictionary = {
  'sessions.sidebar.session.restore.error': 'تعذّرت استعادة الجلسة',
  'sessions.sidebar.session.restore.relocatedTitle': 'انتقلت الجلسة إلى مشروعها',
  'sessions.sidebar.session.restore.relocatedDescription': 'لم يعد مجلدها موجودًا. وهي تعمل الآن في {project}.',
  'sessions.sidebar.session.restore.relocateFailed': 'تعذّر نقل الجلسة إلى مشروعها',
  'sessions.sidebar.session.menuHint.aiRename': 'يستخرج عنوانًا من المحادثة',
  'sessions.aiRename.unsupported': 'غير متاح هنا',
  'sessions.aiRename.generating': 'تجري كتابة عنوان',
  'sessions.aiRename.noSmallModel': 'لا يتوفر نموذج صغير لهذا',
  'sessions.aiRename.checking': 'تجري قراءة المحادثة',
  'sessions.aiRename.noCompletedTurns': 'يحتاج إلى إجابة مكتملة واحدة على الأقل',
  'sessions.aiRename.failed': 'تعذّرت كتابة عنوان',
}
