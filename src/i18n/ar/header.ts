/*
 * Arabic texts for the strip of open sessions and the menu of a tab.
 */
import type { Dictionary } from '../translate'

/**
 * {title} takes the name of the tab, so that the spoken label tells which one closes; closeTab
 * does without it.
 */
export const header: Dictionary = {
  'header.sessionTabs.stripAria': 'الجلسات المفتوحة',
  'header.sessionTabs.tabMenuAria': 'قائمة علامة التبويب',
  'header.sessionTabs.newTab': 'علامة تبويب جديدة',
  'header.sessionTabs.closeTab': 'إغلاق علامة التبويب',
  'header.sessionTabs.closeTabAria': 'إغلاق {title}',
  'header.sessionTabs.closeOtherTabs': 'إغلاق علامات التبويب الأخرى',
}
