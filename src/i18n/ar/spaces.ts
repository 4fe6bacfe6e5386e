/*
 * The Arabic warning about shared setup for a space, where commands run inside the space and not
 * on the machine.
 */
import type { Dictionary } from '../translate'

export const spaces: Dictionary = {
  'spaces.sharedTrust.description': 'مصدره {path}، وهو ينفّذ أوامر داخل هذه المساحة. كل من يستطيع تعديل هذا الملف يقرر ما الذي يُنفَّذ.',
}
