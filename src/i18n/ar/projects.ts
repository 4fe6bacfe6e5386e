/*
 * Arabic texts that ask whether a project's shared setup may run commands on this machine.
 */
import type { Dictionary } from '../translate'

/**
 * The description says "its source" and "it" in the masculine, which refers to the word for setup
 * in the title. Changing that noun means checking both sentences.
 */
export const projects: Dictionary = {
  'projects.sharedTrust.title': 'هل تثق بالإعداد المشترك لهذا المشروع؟',
  'projects.sharedTrust.description': 'مصدره {path}، وهو ينفّذ أوامر على هذا الجهاز. كل من يستطيع تعديل هذا الملف يقرر ما الذي يُنفَّذ.',
  'projects.sharedTrust.setupCommands': 'أوامر الإعداد',
  'projects.sharedTrust.actions': 'الإجراءات',
  'projects.sharedTrust.skip': 'ليس الآن',
  'projects.sharedTrust.trust': 'أثق به',
}
